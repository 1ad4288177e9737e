// The list of registers that keep nothing of what is written to them: those that only report, and those that a chip no
// longer has. The build makes the list from registers/.
#pragma once
#include "formats/generation.h"
#include <cstdint>

namespace adapter {

struct Unwritable {
    uint32_t start, end;
    chip_cfg::generation since; // the first generation of chips that has it so; older chips keep what is written
};

extern const Unwritable unwritable[]; // sorted by address
extern const uint32_t unwritable_count;

}
