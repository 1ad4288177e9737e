// The path of a frame through the simulated chip. The path begins when a driver writes to a ring's doorbell. The chip
// sends the frame through a port. If the frame comes back through a loopback or a cable, the chip writes it into host
// memory, and reports it to the driver by a completion.
#pragma once
#include "adapter/packets/transmit.h"

namespace adapter {

class PacketPath {
public:
    explicit PacketPath(Chip& board)
        : chip(board), routes(board), statistics(board.registers),
          receiver(board, routes, statistics,
                   [this](uint8_t port, uint32_t priority, bool stop) { wire.pause_partner(port, priority, stop); }),
          wire(board, [this](uint8_t port, WireFrame& frame) { receiver.take(port, frame); }),
          transmitter(board, routes, statistics, wire, receiver) {}
    PacketPath(const PacketPath&) = delete;

    void doorbell(uint8_t function, uint32_t offset, uint32_t value);

private:
    void obey(Ring& ring, uint32_t place, uint32_t value);

    Chip& chip;
    Routes routes;
    Statistics statistics;
    Receiver receiver;
    Wire wire;
    Transmitter transmitter;
};

}
