// Carries frames from port to port: through the sender's MAC, a loopback or a cable, and the receiver's MAC.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/pauses.h"

namespace adapter {

namespace fault {
inline const Fault lose{"lose=N", "every Nth frame is lost on the wire"};
}

class Wire {
public:
    using Receiver = std::function<void(uint8_t port, WireFrame& frame)>; // the receiver may change FRAME
    Wire(Chip& board, Receiver receive)
        : chip(board), macs(board.own<PortMacro>()), pauses(board, [this](uint8_t port) { resume(port); }),
          arrive(std::move(receive)) {}

    void send(uint8_t port, WireFrame& frame); // may move FRAME into the queue of waiting frames
    void pause_partner(uint8_t port, uint32_t priority, bool stop);

private:
    void resume(uint8_t port);
    void transmit(uint8_t port, WireFrame& frame);
    WireFrame frame_of_others(uint8_t port);
    uint32_t speed_of(uint8_t port) const;
    std::optional<uint8_t> far_end(uint8_t port) const;

    Chip& chip;
    PortMacro& macs;
    Pauses pauses;
    std::array<std::vector<WireFrame>, 4> waiting; // frames that a pause holds back: by port, the oldest first
    Receiver arrive;
    uint64_t frames_sent = 0, host_frames = 0;
    bool others_turn = false;
};

}
