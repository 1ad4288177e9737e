// The debug registers of the Dazorez cores. They work only while the secure OTP block allows it. They can be written
// only while the register lock_access holds the key.
#include "adapter/parts/scratchpad.h"

namespace adapter {

namespace {

constexpr uint32_t cores[] = {0xD0110000, 0xD0112000, 0xD0190000, 0xD0192000};
constexpr uint32_t lock_access = 0xFB0, key = 0xC5ACCE55;
constexpr uint32_t sotp_control = 0xC0083000, debug_allowed = 1 << 23;

}

void add_cores(Chip& chip) {
    if (!chip.model.has_dazorez()) return;

    Bus& bus = chip.registers;
    const auto answers = [&bus] { return (bus.stored(sotp_control) & debug_allowed) != 0; };
    for (const uint32_t core : cores) {
        bus.claim(
            core, lock_access, [&bus, answers](uint32_t address) { return answers() ? bus.stored(address) : 0; },
            [&bus, answers, core](uint32_t address, uint32_t value) {
                if (answers() && bus.stored(core + lock_access) == key) bus.stored(address) = value;
            });
    }
}

}
