// What only the PMD of the qsce core has: a PLL with a list of settings, and the first generation's microcontroller.
#pragma once
#include "port/serdes/pmd/micro.h"

namespace serdes {

extern const micro_family qsce_micro;
constexpr bits qsce_uc_released = pmd(0xD202, 4); // a load takes it back

// The PMD names a setting of the PLL by its divider id, and so do the rates of its record.
void qsce_pmd_pll_div_set(const lanes& on, uint32_t id);
uint32_t qsce_pmd_pll_div_get(const lanes& on);
uint32_t qsce_pmd_pll_div_to_multiplier(uint32_t id); // in tenths

// The PCS names it by a mode code: the PLL's own code, or one of two more for fractional multipliers.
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
uint32_t qsce_pll_mode_to_vco(uint32_t code, uint32_t ref_clock); // in MHz

constexpr uc_core_config qsce_first_core_config = {.vco_code = 19}; // for the multiplier 66
constexpr uint32_t qsce_osr_twice = 1;                              // the oversampling mode

// The eye's height is measured on a ladder of 32 steps each way.
int32_t qsce_pmd_eye_v_scale(int32_t step, bool wide_range);

}
