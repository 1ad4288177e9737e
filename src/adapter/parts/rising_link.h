// A link that takes its time to come up. It goes down at once.
#pragma once
#include "adapter/chip.h"

namespace adapter {

namespace fault {
inline const Fault link_time{"link=MS", "a link comes up so long after the write that completes it, not 300 to 800 ms"};
}

class RisingLink {
public:
    explicit RisingLink(Chip& board) : chip(board) {}

    // Wants to know at once what registers, cable and partner allow: a speed, 0 without a link, and whether it is
    // looped. Answers the speed that the link is up with.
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
