#include "port/serdes/qsce/qsce_ids.h"
#include "port/serdes/qsce/qsce_pmd.h"
#include <algorithm>

namespace serdes {
namespace {

using namespace qsce_id;

// clang-format off
// The settings that each speed id needs. The columns are: the speed id, the oversampling mode (OSR), the PLL's setting
// for each of the two reference clocks, whether the lane uses its equaliser, and whether the data is sent without
// scrambling. The setting qsce_pll_40 multiplies the reference clock by 40.
constexpr qsce_speed_entry_t entries[] = {
  // id       OSR   156.25 MHz   125 MHz        equalises, unscrambled
    {none,      5, {qsce_pll_40, qsce_pll_50},   false, true},
    {slow_10m,  5, {qsce_pll_40, qsce_pll_50},   false, true},
    {slow_100m, 5, {qsce_pll_40, qsce_pll_50},   false, true},
    {slow_1g,   5, {qsce_pll_40, qsce_pll_50},   false, true},
    {kx_1g,     8, {qsce_pll_66, qsce_pll_82p5}, false, true},
    {slow_2g5,  1, {qsce_pll_40, qsce_pll_50},   false, true},
    {slow_5g,   0, {qsce_pll_40, qsce_pll_50},   true,  false},
    {kx4_10g,   1, {qsce_pll_40, qsce_pll_50},   false, false},
    {x4_13g,    1, {qsce_pll_52, qsce_no_pll},   false, true},
    {x4_15g,    1, {qsce_pll_60, qsce_no_pll},   false, true},
    {x4_16g,    1, {qsce_pll_64, qsce_pll_80},   false, true},
    {cx4_20g,   0, {qsce_pll_40, qsce_pll_50},   false, true},
    {rxaui_10g, 0, {qsce_pll_40, qsce_pll_50},   false, true},
    {x2_10g,    0, {qsce_pll_40, qsce_pll_50},   true,  false},
    {x4_20g,    0, {qsce_pll_40, qsce_pll_50},   true,  true},
    {x2_10g5,   0, {qsce_pll_42, qsce_no_pll},   true,  false},
    {cx4_21g,   0, {qsce_pll_42, qsce_no_pll},   true,  false},
    {x2_13g,    0, {qsce_pll_42, qsce_no_pll},   true,  false},
    {kr4_25g45, 0, {qsce_pll_42, qsce_no_pll},   true,  false},
    {x2_15g75,  0, {qsce_pll_52, qsce_no_pll},   true,  false},
    {x4_31g5,   0, {qsce_pll_52, qsce_no_pll},   true,  false},
    {kr4_31g5,  0, {qsce_pll_52, qsce_no_pll},   true,  false},
    {x2_20g,    0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {x4_40g,    0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {kr_10g,    0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {xfi_11g,   0, {qsce_pll_70, qsce_pll_87p5}, true,  false},
    {kr2_20g,   0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {kr2_21g,   0, {qsce_pll_70, qsce_pll_87p5}, true,  false},
    {kr4_40g,   0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {kr4_42g,   0, {qsce_pll_70, qsce_pll_87p5}, true,  false},
    {gang_100g, 0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {gang_106g, 0, {qsce_pll_70, qsce_pll_87p5}, true,  false},
    {gang_120g, 0, {qsce_pll_66, qsce_pll_82p5}, true,  false},
    {gang_127g, 0, {qsce_pll_70, qsce_pll_87p5}, true,  false},
    {x1_5g,     1, {qsce_pll_66, qsce_pll_82p5}, false, false},
    {x4_10g5,   1, {qsce_pll_42, qsce_pll_42},   false, false},
    {x1_10m,    8, {qsce_pll_66, qsce_pll_82p5}, false, false},
    {x1_100m,   8, {qsce_pll_66, qsce_pll_82p5}, false, false},
    {x1_1g,     8, {qsce_pll_66, qsce_pll_82p5}, false, false},
    {x1_2g5,    3, {qsce_pll_66, qsce_pll_82p5}, false, false},
};

// Translates the number of a speed mode into a speed id: the first element is for mode 0, the next one for mode 1.
constexpr uint8_t ids_by_mode[] = {
    none,      x1_10m,    x1_100m,   x1_1g,     x1_2g5,    slow_10m,  slow_100m, slow_1g,
    slow_2g5,  slow_5g,   kx_1g,     x1_5g,     kr_10g,    xfi_11g,   slow_10m,  kx4_10g,
    slow_10m,  x4_13g,    x4_15g,    x4_16g,    cx4_20g,   x4_20g,    cx4_21g,   kr4_25g45,
    x4_31g5,   kr4_31g5,  x4_40g,    kr4_42g,   kr4_40g,   kr4_42g,   x2_10g,    slow_10m,
    rxaui_10g, slow_10m,  x2_10g,    x4_10g5,   x2_10g5,   none,      x2_13g,    x2_15g75,
    kr2_20g,   kr2_21g,   x2_20g,    none,      gang_100g, gang_106g, gang_120g, gang_127g,
};
// clang-format on

}

uint8_t qsce_pcs_speed_table_index(uint32_t mode) { return ids_by_mode[mode < std::size(ids_by_mode) ? mode : 0]; }

const qsce_speed_entry_t& qsce_speed_entry_of(uint8_t id) {
    const qsce_speed_entry_t* const found = std::ranges::find(entries, id, &qsce_speed_entry_t::id);
    return found == std::end(entries) ? entries[0] : *found;
}

}
