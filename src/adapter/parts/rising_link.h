// A link that needs some time to come up. It goes down at once.
#pragma once
#include "adapter/chip.h"

namespace adapter {

namespace fault {
inline const Fault link_time{"link=MS", "a link needs MS milliseconds to come up, not 300 to 800"};
}

class RisingLink {
public:
    explicit RisingLink(Chip& board) : chip(board) {}

    // Must be called whenever the registers, the cable or the link partner may have changed. SPEED is the speed that
    // they allow now, or 0 if they allow no link. LOOPED is whether the port is looped back. Returns the speed of the
    // link, or 0 as long as it isn't up.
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
