// The management processor: its state, its timers, and the registers in its address space.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t state = 0x3040004, delay_timer = 0x30400A8, time_stamp = 0x30400B0;
constexpr uint32_t state_mask = 0xF000000, running = 0x6000000;
constexpr uint32_t registers_start = 0xB1000000, registers_end = 0xC0000000;

}

void add_processor(Chip& chip) {
    Bus& bus = chip.registers;
    const auto microseconds = [&chip](uint32_t) { return static_cast<uint32_t>(chip.clock.now() / 1000); };
    bus.claim(state, 4, [&bus](uint32_t address) { return (bus.stored(address) & ~state_mask) | running; });
    bus.claim(delay_timer, 4, microseconds);
    bus.claim(time_stamp, 4, microseconds);
    chip.processor.alias(registers_start, registers_end - registers_start, bus, 0);
}

}
