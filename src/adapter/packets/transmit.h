// Sends the packets that a driver has put on a transmit ring: collects the bytes of each packet, and makes finished
// frames of them.
#pragma once
#include "adapter/packets/receive.h"

namespace adapter {

namespace fault {
inline const Fault spoil{"spoil=N", "byte N of each frame is changed on its way to the MAC"};
}

class Transmitter {
public:
    Transmitter(Chip& board, Routes& ways, Statistics& counters, Wire& ports, Receiver& inside)
        : chip(board), routes(ways), statistics(counters), wire(ports), receiver(inside) {}

    void drain(Ring& ring); // sends all packets that are complete on the ring
    void take_pushed(Ring& ring, uint32_t offset, uint32_t word);

private:
    // What the descriptors of a packet ask for. The packet's bytes are in the member `packet` of Transmitter.
    struct Order {
        ring_bd first{};
        tx_bd_extension extension{};
        uint8_t errors = 0;
        bool pushed = false;
    };

    bool gather(Ring& ring, Order& order);
    void execute(const Ring& ring, Order order);
    void send_as_asked(const Departure& way, const Headers& headers, const tx_bd_extension& asked);
    void send(const Departure& way, WireFrame& finished, const tx_bd_extension& asked, std::optional<uint32_t> own_crc);
    uint16_t configured_tpid() { return static_cast<uint16_t>(chip.registers.stored(tpid_register)); }

    Chip& chip;
    Routes& routes;
    Statistics& statistics;
    Wire& wire;
    Receiver& receiver;
    WireFrame packet; // the packet that is being sent
};

}
