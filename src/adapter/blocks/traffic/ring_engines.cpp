// The registers that report which queues are blocked by pause frames. Only a driver that works without the firmware
// uses them.
#include "adapter/chip.h"

namespace adapter {

namespace {

// Each queue has a register, which isn't 0 while a pause frame blocks the queue. Writing 1 sets the register to 0.
void add_blocked_queues(Bus& bus) {
    constexpr uint32_t blocked = 0x1480E00, queues = 20;
    bus.claim(blocked, 4 * queues, {},
              [&bus](uint32_t address, uint32_t value) { bus.stored(address) = value == 1 ? 0 : value; });
}

}

void add_ring_engines(Chip& chip) { add_blocked_queues(chip.registers); }

}
