// What only the PMD of a qsce core has: a PLL with a fixed list of settings, and an older microcontroller.
#pragma once
#include "port/serdes/pmd/micro.h"

namespace serdes {

extern const micro_family qsce_micro;
constexpr bits qsce_uc_released = pmd(0xD202, 4); // cleared when the microcode is loaded

// These functions take or return a divider id. It stands for a setting of the PLL, and is the setting's place in the
// table of qsce_pll.cpp. The line rates in qsce_pmd use these ids too.
void qsce_pmd_pll_div_set(const lanes& on, uint32_t id);
uint32_t qsce_pmd_pll_div_get(const lanes& on);
uint32_t qsce_pmd_pll_div_to_multiplier(uint32_t id); // returns the multiplier in tenths: 825 for 82.5

// The PCS uses other numbers for the settings of the PLL, the mode codes. A mode code is the PLL's own code, or one of
// two more codes for fractional multipliers. The names contain the multiplier.
// clang-format off
enum : uint8_t {
    qsce_pll_46, qsce_pll_72, qsce_pll_40, qsce_pll_42, qsce_pll_48, qsce_pll_50, qsce_pll_52, qsce_pll_54,
    qsce_pll_60, qsce_pll_64, qsce_pll_66, qsce_pll_68, qsce_pll_70, qsce_pll_80, qsce_pll_92, qsce_pll_100,
    qsce_pll_82p5, qsce_pll_87p5, qsce_no_pll,
};
// clang-format on
std::optional<uint32_t> qsce_pmd_pll_div_to_mode_code(uint32_t id);
std::optional<uint32_t> qsce_pll_mode_to_div(uint32_t code, uint32_t ref_clock);
uint32_t qsce_pcs_pll_mode_get(const lanes& on);
uint32_t qsce_pll_mode_to_vco(uint32_t code, uint32_t ref_clock); // returns MHz

constexpr uc_core_config qsce_first_core_config = {.vco_code = 19}; // for the PLL's multiplier 66
constexpr uint32_t qsce_osr_twice = 1;                              // the oversampling mode with the ratio 2

// Converts the number of a vertical step in the eye diagram of the received signal, from -31 to 31, to a height. The
// steps don't all have the same height.
int32_t qsce_pmd_eye_v_scale(int32_t step, bool wide_range);

}
