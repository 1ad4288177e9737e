// Registers that only report, and those that this chip no longer has, stay as they were at power-on.
#include "adapter/unwritable.h"
#include "adapter/chip.h"
#include <algorithm>
#include <span>

namespace adapter {

namespace {

using chip_cfg::generation;

constexpr uint32_t release_id = 0x260040, chip_number = 0x260048;

// A board that passes itself off as another one, by the fault "stuck", has what any chip had.
generation generation_of(Chip& chip) {
    for (const uint32_t identity : {release_id, chip_number}) {
        if (chip.registers.latched(identity) != chip.registers.stored(identity)) return generation::zv2;
    }
    return chip_cfg::generation_of(chip.model.chip);
}

constexpr bool in_classifier(uint32_t address) {
    constexpr uint32_t receive_engine = 0x1000000, transmit_engine = 0x2000000, size = 0x300000;
    return address - receive_engine < size || address - transmit_engine < size;
}

}

void add_unwritable(Chip& chip) {
    chip.registers.loses = [&chip](uint32_t address) {
        const std::span all(unwritable, unwritable_count);
        const auto after = std::ranges::upper_bound(all, address, {}, &Unwritable::start);
        if (after == all.begin() || address >= after[-1].end) return false;

        // A driver without the firmware reaches a Tavik's classifiers as it does a Skarrow's, by registers that the
        // tables call removed.
        const generation is = generation_of(chip);
        return (in_classifier(address) ? std::min(is, generation::skarrow) : is) >= after[-1].since;
    };
}

}
