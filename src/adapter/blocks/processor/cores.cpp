// The debug registers of the Dazorez cores, which take writes only between the key and the lock.
#include "adapter/parts/scratchpad.h"

namespace adapter {

namespace {

constexpr uint32_t cores[] = {0xD0110000, 0xD0112000, 0xD0190000, 0xD0192000};
constexpr uint32_t lock_access = 0xFB0, key = 0xC5ACCE55;

}

void add_cores(Chip& chip) {
    if (!chip.model.has_dazorez()) return;

    Bus& bus = chip.registers;
    for (const uint32_t core : cores) {
        bus.claim(core, lock_access, {}, [&bus, core](uint32_t address, uint32_t value) {
            if (bus.stored(core + lock_access) == key) bus.stored(address) = value;
        });
    }
}

}
