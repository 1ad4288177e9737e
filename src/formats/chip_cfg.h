// The tool finds out from the chip's registers which chip the adapter has. It then stores the chip's configuration id.
// This file lists these ids. A platform is an FPGA or an emulator that behaves like a chip.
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
    skarrow2_platform, // v7, us and pld are kinds of platforms, too
    skarrow2_v7,
    skarrow2_us,
    skarrow2_pld,
    moss_hollow,   // the name of a board
    skarrow2_full, // an emulator of the complete chip
    tavik2_platform,
    tavik2_us,
    tavik2_v7,
    tavik2_full,
    tavik2,
    skarrow_large, // a Skarrow with more rings
    count
};

// These return whether ID belongs to the chip in the function's name, or to a platform of this chip.
constexpr bool is_nimbra(uint32_t id) { return id == nimbra_a || id == nimbra_platform || id == nimbra_b; }
constexpr bool is_skarrow(uint32_t id) { return id == skarrow_platform || id == skarrow; }
constexpr bool is_tavik(uint32_t id) { return id == tavik_platform || id == tavik; }
constexpr bool is_quillet(uint32_t id) { return id == quillet_platform || id == quillet; }

constexpr bool is_platform(uint32_t id) {
    return id == nimbra_platform || id == skarrow_platform || id == tavik_platform || id == quillet_platform ||
           id == tavik_b0_platform || (id >= skarrow2_platform && id <= skarrow2_pld) ||
           (id >= tavik2_platform && id <= tavik2_v7);
}

// The chips by age. If one chip no longer has a feature, the later chips don't have it either. The zv2, the oldest
// chip, is known only as an emulation.
enum class generation : uint8_t { zv2, nimbra_a, nimbra_b, skarrow, skarrow2, tavik };

constexpr generation generation_of(uint32_t id) { // an id that isn't checked below counts as the latest chip
    if (id == nimbra_a) return generation::nimbra_a;
    if (is_nimbra(id)) return generation::nimbra_b;
    if (is_skarrow(id)) return generation::skarrow;
    return id == skarrow2 ? generation::skarrow2 : generation::tavik;
}

}
