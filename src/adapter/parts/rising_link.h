// Simulates how long a network link needs to come up. When the link is lost, it goes down immediately.
#pragma once
#include "adapter/chip.h"

namespace adapter {

namespace fault {
inline const Fault link_time{"link=MS", "a link needs MS milliseconds to come up, not 300 to 800"};
}

class RisingLink {
public:
    explicit RisingLink(Chip& board) : chip(board) {}

    // Returns the link's present speed, or 0 as long as the link isn't up. SPEED is the speed that the registers, the
    // cable and the link partner allow now, or 0 if they allow no link. LOOPED is true if the port is looped back. Call
    // this function whenever any of these may have changed.
    uint32_t follow(uint32_t speed, bool looped) {
        if (speed != allowed || looped != loop) up_at = speed != 0 ? chip.clock.now() + rise_ns() : 0;
        allowed = speed;
        loop = looped;
        return speed != 0 && chip.clock.now() >= up_at ? speed : 0;
    }

private:
    uint64_t rise_ns() {
        constexpr uint64_t ms = 1'000'000;
        const uint32_t* const chosen = chip.faults.find(fault::link_time);
        return chosen ? *chosen * ms : chip.duration(300 * ms, 800 * ms);
    }

    Chip& chip;
    uint32_t allowed = 0;
    bool loop = false;
    uint64_t up_at = 0;
};

}
