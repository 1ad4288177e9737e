// Sets the PLL of kavrel16 by its reference clock, its divider and the frequency of its VCO, and reads the divider
// back.
#include "port/serdes/pmd/micro.h"
#include "port/serdes/qscf16/kavrel16.h"
#include <algorithm>
#include <numeric>

using namespace serdes;

namespace {

using option = kavrel16_pll_option;

constexpr struct {
    uint32_t code, hz;
} reference_clocks[] = {
    {0x100064, 100'000'000},  {0x10007D, 125'000'000},  {0x1000A1, 161'000'000},  {0x100142, 322'000'000},
    {0x2001A9, 212'500'000},  {0x4001A9, 106'250'000},  {0x400271, 156'250'000},  {0x8004FB, 159'375'000},
    {0xA00DC9, 352'900'000},  {0x1400DC9, 176'450'000}, {0x1900C00, 122'880'000}, {0x1900F30, 155'520'000},
    {0x4002BAD, 174'703'125}, {0x640411B, 166'670'000}, {0x8005091, 161'132'813},
};

constexpr uint32_t div_127p4 = 0x66E8807F, div_147p2 = 0x33330093, div_158p4 = 0x6666809E;
constexpr uint32_t dividers[] = {64,  66,        80,        96,  100, 120, div_127p4, 128, 132, 140,
                                 144, div_147p2, div_158p4, 160, 165, 168, 170,       175, 180, 184,
                                 192, 198,       200,       224, 240, 264, 280,       330, 350};

constexpr uint32_t lowest_vco_khz = 14'998'000, highest_vco_khz = 30'002'000, vco_tolerance_khz = 2000;
constexpr uint32_t usual_refclk_hz = 156'250'000;

// In fractional mode the PLL gets half of the divider, as an integer and a fraction of 18 bits.
constexpr bits fractional = pmd(0xD119, 15), half_integer = pmd(0xD119, 13, 4);
constexpr bits fraction_high = pmd(0xD119, 1, 0), fraction_low = pmd(0xD118);
constexpr bits fraction_update = pmd(0xD117, 4);

// A ratio of frequencies: the PLL's oscillator (VCO) runs at KHZ kilohertz if the reference clock runs at HZ hertz.
struct ratio {
    uint32_t khz, hz;
};

ratio _kavrel16_qsc_get_divisor_ratio(uint32_t divider) {
    if (divider == div_127p4) return {179, 1405};
    if (divider == div_147p2) return {92, 625};
    if (divider == div_158p4) return {99, 625};

    const uint32_t common = std::gcd(divider, 1000U);
    return {divider / common, 1000 / common};
}

uint32_t _kavrel16_qsc_get_refclk_in_hz(uint32_t code) {
    for (const auto& clock : reference_clocks) {
        if (clock.code == code) return clock.hz;
    }
    return 0;
}

// Returns by how much the option multiplies the frequency of the reference clock, in quarters: 4 means no change.
uint32_t refclk_factor(option chosen) {
    switch (chosen) {
    case option::refclk_doubled: return 8;
    case option::refclk_halved: return 2;
    case option::refclk_quartered: return 1;
    default: return 4;
    }
}

uint32_t kavrel16_qsc_INTERNAL_get_vco_from_refclk_div(const kavrel16_pll_t& pll, uint32_t divider) {
    const auto [khz, hz] = _kavrel16_qsc_get_divisor_ratio(divider);
    const uint64_t input = uint64_t{pll.refclk_hz} * refclk_factor(pll.option) / 4;
    return static_cast<uint32_t>((input + hz / 2) / hz * khz);
}

uint32_t refclk_from_vco(const kavrel16_pll_t& pll) {
    const auto [khz, hz] = _kavrel16_qsc_get_divisor_ratio(pll.divider);
    const uint64_t input = (pll.vco_khz + khz / 2) / khz * hz;
    return static_cast<uint32_t>(input * 4 / refclk_factor(pll.option));
}

uint32_t distance(uint32_t a, uint32_t b) { return a > b ? a - b : b - a; }

uint32_t nearest_divider(const kavrel16_pll_t& pll) {
    return std::ranges::min(dividers, {}, [&](uint32_t divider) {
        return distance(kavrel16_qsc_INTERNAL_get_vco_from_refclk_div(pll, divider), pll.vco_khz);
    });
}

bool is_vco(uint32_t khz) { return khz >= lowest_vco_khz && khz <= highest_vco_khz; }

void fraction_set(const lanes& on, uint32_t divider) {
    const uint32_t rounded = ((divider & 1) << 27 | (divider >> 12) << 7) + 512;
    const uint32_t integer = ((divider & 0xFFF) >> 1) + (rounded >> 28), fraction = rounded >> 10 & 0x3FFFF;

    if (integer > 0x3FF) on.fail(bad_divider);
    on.set(kavrel16_pmd.pll_code, 0);
    if (integer < 12 || integer > 251) on.fail(bad_pll_setting);

    on.set(half_integer, integer);
    on.set(fraction_low, fraction);
    on.set(fraction_high, fraction >> 16);
    on.set({{pmd(0xD119, 3), 0}, {pmd(0xD119, 2), integer < 91}});
    if (fraction != 0) on.set({{pmd(0xD110, 8), 1}, {pmd(0xD110, 7, 4), 15}});
    on.set({{fraction_update, 1}, {fraction_update, 0}});
}

void divider_set(const lanes& on, uint32_t divider) {
    const std::optional<uint32_t> code = pll_divider_to_code(divider);
    if (code) on.set(kavrel16_pmd.pll_code, *code);
    on.set(fractional, !code);
    if (!code) fraction_set(on, divider);
}

void vco_range_set(const lanes& on, uint32_t khz) {
    on.set(pmd(0xD114, 9, 8), khz > 25'781'250 ? 0 : khz > 22'600'000 ? 1 : 3);
    on.set(pmd(0xD114, 13, 12), khz > 27'400'000 ? 0 : khz > 18'750'000 ? 1 : 3);
    on.set(pmd(0xD114, 14), 1);
}

void option_set(const lanes& on, option chosen) {
    switch (chosen) {
    case option::refclk_doubled:
        return on.set({{pmd(0xD116, 15), 1}, {pmd(0xD116, 14, 12), 6}, {pmd(0xD116, 10, 8), 3}});
    case option::refclk_halved: return on.set({{pmd(0xD116, 1), 1}, {pmd(0xD11B, 1), 1}});
    case option::refclk_quartered: return on.set({{pmd(0xD116, 2), 1}, {pmd(0xD11B, 1), 1}});
    default: return;
    }
}

}

int kavrel16_qsc_INTERNAL_resolve_pll_parameters(kavrel16_pll_t& pll) {
    const uint32_t wanted_khz = pll.vco_khz;
    const bool checked = pll.option != option::unchecked;
    if ((pll.refclk != 0) + (pll.divider != 0) + (wanted_khz != 0) < (checked ? 2 : 3)) return too_few_pll_values;
    if (checked && pll.divider != 0 && std::ranges::count(dividers, pll.divider) == 0) return bad_divider;
    if (checked && wanted_khz != 0 && !is_vco(wanted_khz)) return bad_vco;

    pll.refclk_hz = pll.refclk != 0 ? _kavrel16_qsc_get_refclk_in_hz(pll.refclk) : refclk_from_vco(pll);
    if (pll.refclk_hz == 0) return bad_refclk;
    if (!checked) return 0;

    if (wanted_khz == 0) pll.vco_khz = kavrel16_qsc_INTERNAL_get_vco_from_refclk_div(pll, pll.divider);
    const uint32_t nearest = nearest_divider(pll);
    if (pll.divider == 0) {
        pll.divider = nearest;
        pll.vco_khz = kavrel16_qsc_INTERNAL_get_vco_from_refclk_div(pll, nearest);
    }
    if (!is_vco(pll.vco_khz) || (wanted_khz != 0 && distance(pll.vco_khz, wanted_khz) > vco_tolerance_khz))
        return bad_vco;
    return nearest == pll.divider ? 0 : divider_mismatch;
}

void kavrel16_qsc_INTERNAL_configure_pll(const lanes& on, kavrel16_pll_t pll) {
    on.fail(kavrel16_qsc_INTERNAL_resolve_pll_parameters(pll));
    core_held_check(kavrel16_pmd, on);

    on.set({{pmd(0xD11B, 2), 0}, {pmd(0xD111, 7), pll.vco_khz < 22'800'000}});
    divider_set(on, pll.divider);
    if (pll.refclk_hz > 380'000'000) on.set(pmd(0xD111, 2, 0), 2);
    vco_range_set(on, pll.vco_khz);
    option_set(on, pll.option);
    if (pll.refclk_hz > usual_refclk_hz) on.set(pmd(0xD145, 13, 0), pll.refclk_hz / usual_refclk_hz * 39);
    on.set(pmd(0xD140, 7, 0), 8);

    uc_core_config config = uc_core_config_get(kavrel16_pmd, on);
    config.vco_mhz = (pll.vco_khz + 500) / 1000;
    uc_core_config_set(kavrel16_pmd, on, config);
}

void kavrel16_qsc_configure_pll(const lanes& on, uint32_t refclk, uint32_t divider) {
    kavrel16_qsc_INTERNAL_configure_pll(on, {.refclk = refclk, .divider = divider});
}

uint32_t kavrel16_qsc_INTERNAL_read_pll_div(const lanes& on) {
    if (!on.get(fractional)) {
        const uint32_t divider = pll_code_to_divider(on.get(kavrel16_pmd.pll_code));
        if (divider == 0) on.fail(bad_divider);
        return on.ok() ? divider : 0;
    }
    const uint32_t integer = on.get(half_integer), high = on.get(fraction_high);
    const uint32_t doubled = (high << 16 | on.get(fraction_low)) * 2;
    return (2 * integer + (doubled >> 18)) | (doubled & 0x3FFFF) << 14;
}
