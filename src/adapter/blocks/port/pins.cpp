// The general-purpose pins of the processor that runs the firmware. They control the power, the laser and the reset of
// the optical modules.
#include "adapter/parts/pins.h"
#include "adapter/chip.h"

namespace adapter {

namespace {

// These registers have a bit for each pin.
constexpr uint32_t selection = 0x4010324; // 1 if this processor controls the pin
constexpr uint32_t is_input = 0x3040340, level = 0x3040344, set_high = 0x3040348, set_low = 0x304034C;

uint32_t outputs(Chip& chip) {
    const bool selects = chip.model.chip != chip_cfg::tavik;
    return (selects ? chip.registers.stored(selection) : ~0u) & ~chip.registers.stored(is_input);
}

}

// The register `set_high` stores the levels of the output pins. The register `level` stores the levels that the board
// puts on the input pins.
void add_pins(Chip& chip) {
    Bus& bus = chip.registers;
    const auto drive = [&chip, &bus](uint32_t pins, bool high) {
        uint32_t& driven = bus.stored(set_high);
        driven = high ? driven | pins : driven & ~pins;
        if (const uint32_t changed = pins & outputs(chip)) chip.own<Pins>().drive(changed, high);
    };
    bus.claim(level, 4, [&chip, &bus](uint32_t) {
        const uint32_t out = outputs(chip);
        return (bus.stored(set_high) & out) | (bus.stored(level) & ~out);
    });
    bus.claim(set_high, 4, {}, [drive](uint32_t, uint32_t pins) { drive(pins, true); });
    bus.claim(set_low, 4, {}, [drive](uint32_t, uint32_t pins) { drive(pins, false); });
}

}
