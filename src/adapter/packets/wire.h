// A frame between the chip's buffers and its line: the port's MAC, its loops and what is plugged into it.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/parts/port_macro.h"

namespace adapter {

// clang-format off
namespace fault {
inline const Fault plug{"plug",   "each port has a loopback plug"};
inline const Fault lose{"lose=N", "every Nth frame is lost on the wire"};
}
// clang-format on

struct WireFrame {
    Frame bytes; // without the CRC
    bool good_crc = true;
};

class Wire {
public:
    using Receiver = std::function<void(uint8_t port, WireFrame& frame)>; // which may change the frame
    Wire(Chip& board, Receiver receive) : chip(board), macs(board.own<PortMacro>()), arrive(std::move(receive)) {}

    void send(uint8_t port, WireFrame& frame);

private:
    bool comes_back(uint8_t port) const;

    Chip& chip;
    PortMacro& macs;
    Receiver arrive;
    uint64_t frames_sent = 0;
};

}
