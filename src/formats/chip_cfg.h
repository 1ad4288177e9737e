// The configuration ids, by which tool and firmware tell chips apart. A platform is an FPGA or an emulation.
#pragma once
#include <cstdint>

namespace chip_cfg {

enum id : uint8_t {
    nimbra_a,
    skarrow2,
    nimbra_platform,
    nimbra_b,
    skarrow_platform,
    skarrow,
    tavik_platform,
    tavik,
    quillet_platform,
    quillet,
    tavik_b0_platform,
    tavik_b0,
    skarrow2_platform, // v7, us and pld are kinds of platform too
    skarrow2_v7,
    skarrow2_us,
    skarrow2_pld,
    moss_hollow,   // a board
    skarrow2_full, // an emulation of the chip in its full size
    tavik2_platform,
    tavik2_us,
    tavik2_v7,
    tavik2_full,
    tavik2,
    skarrow_large, // the Skarrow's blocks with more rings
    count
};

// The chip, or a platform that stands in for it.
constexpr bool is_nimbra(uint32_t id) { return id == nimbra_a || id == nimbra_platform || id == nimbra_b; }
constexpr bool is_skarrow(uint32_t id) { return id == skarrow_platform || id == skarrow; }
constexpr bool is_tavik(uint32_t id) { return id == tavik_platform || id == tavik; }
constexpr bool is_quillet(uint32_t id) { return id == quillet_platform || id == quillet; }

constexpr bool is_platform(uint32_t id) {
    return id == nimbra_platform || id == skarrow_platform || id == tavik_platform || id == quillet_platform ||
           id == tavik_b0_platform || (id >= skarrow2_platform && id <= skarrow2_pld) ||
           (id >= tavik2_platform && id <= tavik2_v7);
}

}
