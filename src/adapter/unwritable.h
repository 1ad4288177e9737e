// The list of registers that ignore what is written to them. Some of them only report a state. Others exist only on
// older chips. The build makes this list from the register descriptions in registers/.
#pragma once
#include "formats/chip_cfg.h"
#include <cstdint>

namespace adapter {

struct Unwritable {
    uint32_t start, end;
    // The first generation of chips that ignores writes to these registers. Older chips keep what is written.
    chip_cfg::generation since;
};

extern const Unwritable unwritable[]; // sorted by address
extern const uint32_t unwritable_count;

}
