// The memories of the classification engines. This file simulates the TCAMs, and the counter of dropped frames. All
// other memories are plain storage.
#include "adapter/lookups/actions.h"
#include "adapter/parts/tcams.h"
#include <utility>

namespace adapter {

void add_classification(Chip& chip) {
    constexpr uint32_t mem_init_done = 0x88; // a bit for each memory

    chip.own<Tcams>();
    for (const uint32_t engine : {receive_engine, transmit_engine}) {
        chip.registers.claim(engine + mem_init_done, 4, [](uint32_t) { return ~0u; });
        chip.registers.claim(
            engine + drop_count, 4,
            [&chip](uint32_t address) { return std::exchange(chip.registers.stored(address), 0); },
            [](uint32_t, uint32_t) {});
    }
}

}
