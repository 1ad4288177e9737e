// What a host that programs the ring engines itself needs to be told, beside the rules of their registers.
#include "adapter/chip.h"

namespace adapter {

namespace {

// A 1 clears the mark of a queue that a pause has blocked.
void add_blocked_queues(Bus& bus) {
    constexpr uint32_t blocked = 0x1480E00, queues = 20;
    bus.claim(blocked, 4 * queues, {},
              [&bus](uint32_t address, uint32_t value) { bus.stored(address) = value == 1 ? 0 : value; });
}

}

void add_ring_engines(Chip& chip) { add_blocked_queues(chip.registers); }

}
