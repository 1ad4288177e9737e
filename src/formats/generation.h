// The chips in the order in which they came: what one has dropped, later ones lack too.
#pragma once
#include "formats/chip_cfg.h"

namespace chip_cfg {

// The first is known only from emulations.
enum class generation : uint8_t { zv2, nimbra_a, nimbra_b, skarrow, skarrow2, tavik };

constexpr generation generation_of(uint32_t id) { // an unknown chip may be the latest
    if (id == nimbra_a) return generation::nimbra_a;
    if (is_nimbra(id)) return generation::nimbra_b;
    if (is_skarrow(id)) return generation::skarrow;
    return id == skarrow2 ? generation::skarrow2 : generation::tavik;
}

}
