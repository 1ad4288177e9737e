// The timers of the processors. One crystal drives those that count microseconds and milliseconds.
#include "adapter/parts/scratchpad.h"

namespace adapter {

namespace {

const Fault crystal{"crystal=PERMILLE", "the crystal has PERMILLE thousandths of its right frequency"};

// The timers of the processors RodOD, APE, TANG, KONG, BONO and Dazorez. Each processor has three registers, which
// count microseconds, milliseconds and tenths of a second.
constexpr uint32_t timers[] = {0x30400A8, 0x34200A8, 0x35200A8, 0x3901008, 0x3B01008, 0xC0001008};

uint32_t count(Chip& chip, uint32_t place) {
    if (place == 2) return chip.own<Scratchpad>().now();

    const uint32_t* const permille = chip.faults.find(crystal);
    const uint64_t microseconds = chip.clock.now() / 1000 * (permille ? *permille : 1000) / 1000;
    return static_cast<uint32_t>(place == 0 ? microseconds : microseconds / 1000);
}

}

void add_timers(Chip& chip) {
    for (const uint32_t first : timers)
        chip.registers.claim(first, 3 * 4,
                             [&chip, first](uint32_t address) { return count(chip, (address - first) / 4); });
}

}
