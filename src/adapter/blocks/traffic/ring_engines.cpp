// Registers of the ring engines that do something when a driver without the firmware writes them.
#include "adapter/chip.h"

namespace adapter {

namespace {

// A queue that a pause frame has blocked has a mark in its register. Writing 1 clears the mark.
void add_blocked_queues(Bus& bus) {
    constexpr uint32_t blocked = 0x1480E00, queues = 20;
    bus.claim(blocked, 4 * queues, {},
              [&bus](uint32_t address, uint32_t value) { bus.stored(address) = value == 1 ? 0 : value; });
}

}

void add_ring_engines(Chip& chip) { add_blocked_queues(chip.registers); }

}
