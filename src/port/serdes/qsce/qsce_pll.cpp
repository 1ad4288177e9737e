#include "port/serdes/operations/speeds.h"
#include "port/serdes/qsce/qsce_pmd.h"
#include <algorithm>

namespace serdes {
namespace {

// clang-format off
constexpr bits fractional    = pmd(0xD0B8, 15),    fraction_runs   = pmd(0xD0B8, 14);
constexpr bits integer_part  = pmd(0xD0B8, 13, 4), fraction_modes  = pmd(0xD0B8, 3, 2);
constexpr bits fraction_high = pmd(0xD0B8, 1, 0),  fraction_low    = pmd(0xD0B7);
constexpr bits loop_forced   = pmd(0xD0B4, 14);
constexpr bits loop_low      = pmd(0xD0B4, 9, 8),  loop_high       = pmd(0xD0B4, 13, 12);
constexpr bits halved        = pmd(0xD0B1, 6),     fraction_filter = pmd(0xD0B1, 5, 3);
constexpr bits d0b1_bit7     = pmd(0xD0B1, 7),     d0b6_bit5       = pmd(0xD0B6, 5);

// Before each new setting, the PLL gets the multiplier 66, and these steps switch off its special modes.
constexpr step plain_pll[] = {
    {integer_part, 0}, {fraction_high, 0}, {fraction_low, 0}, {fraction_modes, 0}, {fractional, 0}, {fraction_runs, 0},
    {loop_forced, 0},  {loop_high, 0},     {loop_low, 0},     {halved, 0},         {d0b1_bit7, 0},  {d0b6_bit5, 0},
    {fraction_filter, 0},
};
// clang-format on

struct divider {
    uint8_t code;
    uint16_t tenths; // the multiplier, in tenths
    uint8_t loop_low = 0, loop_high = 0;
    bool halved = false;
    uint8_t integer = 0;   // 0 if the multiplier isn't fractional
    uint32_t fraction = 0; // in units of 2^-18
    bool d0b6_bit5 = false;
};

// The dividers of the PLL. The id of a divider is its place in this table. If several dividers without a fraction have
// the same code, only one of them can be read back: the others have 0 in the column `tenths`.
// clang-format off
constexpr divider dividers[] = {
  // code, tenths, loop_low, loop_high, halved, integer, fraction, d0b6_bit5
    { 2,  400, 3, 2, true},
    { 3,  420, 3, 2, true},
    { 0,  460},
    { 5,  500},
    { 6,  520},
    { 8,  600},
    { 9,    0, 1, 2},
    { 9,    0, 1, 1},
    { 9,  640, 1, 1},
    {10,  660},
    {11,  680},
    {12,  700},
    { 1,  720},
    {10,  736, 2, 0, false,  73, 0x26666},
    {13,    0, 1, 2},
    {13,    0, 3, 3},
    {13,  800, 0, 2},
    {13,    0, 0, 2},
    {10,  825, 1, 1, false,  82, 0x20000},
    {10,  875, 2, 1, false,  87, 0x20000},
    {14,  920},
    {15, 1000},
    {10,  660, 1, 2, false, 199, 0x028F5, true},
    {10,  368, 3, 0, true,   73, 0x26666},
};
// clang-format on

constexpr uint32_t div_66 = 9, div_80_at_125 = 14, div_82p5 = 18, div_87p5 = 19;

template <class Test> std::optional<uint32_t> find_id(Test test) {
    const divider* const found = std::ranges::find_if(dividers, test);
    if (found == std::end(dividers)) return {};
    return static_cast<uint32_t>(found - dividers);
}

std::optional<uint32_t> id_of_code(uint32_t code) {
    return find_id([=](const divider& row) { return row.code == code && row.integer == 0 && row.tenths != 0; });
}

void fraction_write(const lanes& on, const divider& row) {
    on.set(integer_part, row.integer);
    on.set(fraction_low, row.fraction);
    on.set(fraction_high, row.fraction >> 16);
    on.set({{fractional, 1}, {fraction_runs, 1}});
}

void loop_write(const lanes& on, const divider& row) {
    on.set({{loop_forced, 1}, {loop_low, row.loop_low}, {loop_high, row.loop_high}, {halved, row.halved}});
}

}

// Sets the divider of the PLL. If the id is invalid, or if the core isn't held in reset, the PLL doesn't change.
void qsce_pmd_pll_div_set(const lanes& on, uint32_t id) {
    core_held_check(qsce_pmd, on);
    if (id >= std::size(dividers)) return on.fail(bad_pll_setting);

    on.set(qsce_pmd.pll_code, qsce_pll_66);
    on.set(plain_pll);

    const divider& row = dividers[id];
    if (row.integer == 0) {
        on.set(qsce_pmd.pll_code, row.code);
        if (row.loop_low != 0 || row.loop_high != 0) loop_write(on, row);
        return;
    }
    fraction_write(on, row);
    loop_write(on, row);
    on.set({{d0b6_bit5, row.d0b6_bit5}, {fraction_filter, 7}});
}

uint32_t qsce_pmd_pll_div_get(const lanes& on) {
    std::optional<uint32_t> id = id_of_code(on.get(qsce_pmd.pll_code));
    if (on.get(fractional)) {
        const uint32_t integer = on.get(integer_part) & 0xFF;
        const bool is_halved = integer == 73 && on.get(halved); // only the integer 73 exists both halved and not halved
        id = find_id([=](const divider& row) { return integer && row.integer == integer && row.halved == is_halved; });
    }
    if (!id) on.fail(bad_pll_setting);
    return id.value_or(0);
}

uint32_t qsce_pmd_pll_div_to_multiplier(uint32_t id) {
    return id < std::size(dividers) && dividers[id].tenths != 0 ? dividers[id].tenths : dividers[div_66].tenths;
}

std::optional<uint32_t> qsce_pmd_pll_div_to_mode_code(uint32_t id) {
    if (id >= std::size(dividers) || dividers[id].integer != 0) return {};
    return dividers[id].code;
}

std::optional<uint32_t> qsce_pll_mode_to_div(uint32_t code, uint32_t ref_clock) {
    if (code == qsce_pll_82p5) return div_82p5;
    if (code == qsce_pll_87p5) return div_87p5;
    return code == qsce_pll_80 && ref_clock == PHYHUB_REFCLK_125 ? div_80_at_125 : id_of_code(code);
}

uint32_t qsce_pcs_pll_mode_get(const lanes& on) {
    if (!on.get(fractional)) return on.get(qsce_pmd.pll_code);

    const uint32_t integer = on.get(integer_part) & 0xFF;
    if (integer == dividers[div_82p5].integer) return qsce_pll_82p5;
    if (integer != dividers[div_87p5].integer) on.fail(PHYHUB_E_VALUE);
    return qsce_pll_87p5;
}

uint32_t qsce_pll_mode_to_vco(uint32_t code, uint32_t ref_clock) {
    constexpr uint8_t multipliers[] = {46, 72, 40, 42, 48, 50, 52, 54, 60, 64, 66, 68, 70, 80, 92, 100, 82, 87};
    constexpr uint32_t half_of_125 = 62;

    const bool has_half = (code == qsce_pll_82p5 || code == qsce_pll_87p5) && ref_clock == PHYHUB_REFCLK_125;
    const uint32_t multiplier = multipliers[code < std::size(multipliers) ? code : uint32_t{qsce_pll_66}];
    return vco_mhz(ref_clock, multiplier) + (has_half ? half_of_125 : 0);
}

}
