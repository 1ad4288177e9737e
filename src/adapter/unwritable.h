// Where a chip keeps nothing of what is written: registers that only report, and those that it no longer has. The build
// makes the list from registers/.
#pragma once
#include "formats/generation.h"
#include <cstdint>

namespace adapter {

struct Unwritable {
    uint32_t start, end;
    chip_cfg::generation since; // older chips keep it
};

extern const Unwritable unwritable[]; // by address
extern const uint32_t unwritable_count;

}
