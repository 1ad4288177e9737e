// The speed ids of the PCS in a qsce core, and the settings of the PMD that each of them needs.
#pragma once
#include <cstdint>

namespace serdes {

// The ids are named after the interface or the number of lanes, and after the usual data rate. Those called slow_...
// need the PLL's setting for 6.25G.
// clang-format off
namespace qsce_id {
enum : uint8_t {
    none       = 0,
    slow_10m   = 1,  slow_100m  = 2,  slow_1g   = 3,  slow_2g5  = 6,  slow_5g  = 7,
    x1_10m     = 53, x1_100m    = 54, x1_1g     = 55, x1_2g5    = 56, x1_5g    = 49,
    cx_1g      = 4,  kx_1g      = 5,  kr_10g    = 28, xfi_11g   = 29,
    rxaui_10g  = 15, x2_10g     = 16, x2_10g5   = 18, x2_13g    = 20, x2_15g75 = 22, x2_20g = 26,
    cx2_20g    = 25, kr2_20g    = 30, cr2_20g   = 31, kr2_21g   = 32,
    x4_10g     = 10, x4_10g5    = 50, x4_13g    = 11, x4_15g    = 12, x4_16g   = 13, x4_20g = 17,
    x4_31g5    = 23, x4_40g     = 27,
    cx4_10g    = 8,  cx4_20g    = 14, cx4_21g   = 19, kx4_10g   = 9,  cr4_40g  = 34,
    kr4_25g45  = 21, kr4_31g5   = 24, kr4_40g   = 33, kr4_42g   = 35,
    gang_100g  = 36, gang_106g  = 37, gang_120g = 38, gang_127g = 39,
};
}
// clang-format on

uint8_t qsce_pcs_speed_table_index(uint32_t mode); // returns the id of a speed mode from 1 to 47, or `none`

struct qsce_speed_entry_t {
    uint8_t id, osr_mode;
    uint8_t pll_mode[2]; // for the reference clocks of 156.25 and 125 MHz
    bool equalises, unscrambled;
};
// Returns the entry of a speed id, or that of `none` if the id can't be forced.
const qsce_speed_entry_t& qsce_speed_entry_of(uint8_t id);

}
