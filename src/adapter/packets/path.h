// A frame's way through the chip: from a doorbell over the port and its loop to a completion.
#pragma once
#include "adapter/packets/routes.h"
#include "adapter/packets/statistics.h"
#include "adapter/parts/port_macro.h"
#include "formats/rings.h"

namespace adapter {

// clang-format off
namespace fault {
inline const Fault plug     {"plug",        "each port has a loopback plug"};
inline const Fault spoil    {"spoil=N",     "byte N of each frame is inverted on its way to the MAC"};
inline const Fault lose     {"lose=N",      "every Nth frame is lost on the wire"};
inline const Fault late     {"late=N",      "the newest N entries of a completion ring wait for a later doorbell"};
inline const Fault doorbell {"doorbell=US", "the chip begins so long after a ring's doorbell"};
inline const Fault disorder {"disorder",    "of two receive buffers the second is filled first"};
inline const Fault opaque   {"opaque=TYPE", "completions of this type carry a wrong opaque"};
}
// clang-format on

class PacketPath {
public:
    explicit PacketPath(Chip& board)
        : chip(board), routes(board), macs(board.own<PortMacro>()), statistics(board.registers) {}

    void doorbell(uint8_t function, uint32_t offset, uint32_t value);

private:
    void obey(Ring& ring, uint32_t place, uint32_t value);

    // A packet as its entries describe it; its bytes are in `frame`.
    struct Order {
        ring_bd first{};
        tx_bd_extension extension{};
        uint8_t errors = 0;
        bool pushed = false;
    };

    // transmit.cpp
    bool gather(Ring& ring, Order& order);
    void drain(Ring& ring);
    void take_pushed(Ring& ring, uint32_t offset, uint32_t word);
    void execute(const Ring& ring, Order order);
    void send_as_asked(const Departure& way, const Headers& headers, const tx_bd_extension& asked);
    void send(const Departure& way, Frame& finished, const tx_bd_extension& asked, std::optional<uint32_t> own_crc);
    bool comes_back(uint8_t port) const;
    void put_on_wire(uint8_t port, Frame& sent, bool good_crc);

    // receive.cpp
    void receive(uint8_t port, Frame& arrived, bool good_crc);
    bool place(const Destination& to, const Frame& arrived, const Headers& headers, const completion_tail& verdict);
    std::optional<ring_bd> next_buffer(const Ring& ring) const;
    uint32_t buffers_for(const Ring& ring, size_t bytes, size_t offset) const;

    // path.cpp
    template <class Entry> Entry read(const Ring& ring, uint32_t index) const {
        return formats::get<Entry>(ring.entry(chip.memory, index % ring.length));
    }
    void complete(Ring& ring, completion entry, const completion_tail* second = nullptr);
    void flush(Ring& ring);
    uint16_t configured_tpid() { return static_cast<uint16_t>(chip.registers.stored(tpid_register)); }

    Chip& chip;
    Routes routes;
    PortMacro& macs;
    Statistics statistics;
    Frame frame;
    uint64_t frames_on_wire = 0;
};

}
