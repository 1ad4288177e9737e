// Orders the chips by age. If one chip no longer has a feature, the later chips don't have it either.
#pragma once
#include "formats/chip_cfg.h"

namespace chip_cfg {

// The zv2, the oldest chip, is known only as an emulation.
enum class generation : uint8_t { zv2, nimbra_a, nimbra_b, skarrow, skarrow2, tavik };

constexpr generation generation_of(uint32_t id) { // an unknown chip counts as the latest one
    if (id == nimbra_a) return generation::nimbra_a;
    if (is_nimbra(id)) return generation::nimbra_b;
    if (is_skarrow(id)) return generation::skarrow;
    return id == skarrow2 ? generation::skarrow2 : generation::tavik;
}

}
