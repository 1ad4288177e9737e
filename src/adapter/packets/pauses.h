// Flow control by pause frames. Remembers which frames the link partner has forbidden each port to send, and for how
// long.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/parts/port_macro.h"
#include <optional>

namespace adapter {

struct WireFrame {
    Frame bytes; // without the CRC
    bool good_crc = true;
    std::optional<uint8_t> queue{}; // transmit queue of the frame; a frame without a queue has class 0
};

class Pauses {
public:
    // RESUME is a function that is called when a port may send again.
    Pauses(Chip& board, std::function<void(uint8_t port)> resume)
        : chip(board), macs(board.own<PortMacro>()), resumed(std::move(resume)) {}

    bool obey(uint8_t port, const WireFrame& arrived); // returns whether ARRIVED is a pause frame that the MAC obeys
    // Makes a pause frame for the link partner. If STOP is true, the frame asks the partner to stop sending frames of a
    // priority class, otherwise to continue. Returns nothing if the MAC is set to send no pause frames.
    std::optional<WireFrame> request(uint8_t port, uint32_t priority, bool stop) const;
    // Whether the frame must wait, because the link partner has paused its priority class or the whole link.
    bool hold(uint8_t port, const WireFrame& leaving) const {
        return lines[port].stopped != 0 && lines[port].stopped & classes_of(port, leaving.queue);
    }

private:
    // `stopped` has a bit, and `ends` has an element, for each of the eight priority classes and for the whole link.
    static constexpr uint32_t whole_link = 8;
    struct Line {
        uint32_t stopped = 0; // a bit for each class, and one for the whole link
        std::array<uint64_t, whole_link + 1> ends{};
    };

    uint32_t classes_of(uint8_t port, std::optional<uint8_t> queue) const;
    void pause(uint8_t port, uint32_t place, uint32_t quanta);

    Chip& chip;
    PortMacro& macs;
    std::function<void(uint8_t)> resumed;
    std::array<Line, 4> lines{};
};

}
