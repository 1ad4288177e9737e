// Finds out which interface a qsce core is running: its type and its data rate.
#include "port/serdes/phyhub.h"
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

using namespace qsce_id;

// Each row holds a speed id's default type and its rates in Mbit/s. A 0 in a with_pll column means
// that the id has no separate rate for that PLL setting.
struct id_row {
    uint8_t id, type;
    uint32_t mbps, with_pll_70 = 0, with_pll_80 = 0; // the usual data rate, and the rates with a faster PLL
};

// clang-format off
constexpr id_row ids[] = {
    {slow_10m,  PHYHUB_IF_SGMII,     10},
    {slow_100m, PHYHUB_IF_SGMII,    100},
    {slow_1g,   PHYHUB_IF_SGMII,   1000},
    {cx_1g,     PHYHUB_IF_CX,      1000},
    {kx_1g,     PHYHUB_IF_KX,      1000},
    {slow_2g5,  PHYHUB_IF_SGMII,   2500},
    {slow_5g,   PHYHUB_IF_SR,      5000},
    {cx4_10g,   PHYHUB_IF_CX4,    10000},
    {kx4_10g,   PHYHUB_IF_KX4,    10000},
    {x4_10g,    PHYHUB_IF_XGMII,  10000},
    {x4_13g,    PHYHUB_IF_XGMII,  13000},
    {x4_15g,    PHYHUB_IF_XGMII,  15000},
    {x4_16g,    PHYHUB_IF_XGMII,  16000},
    {cx4_20g,   PHYHUB_IF_CX4,    20000},
    {rxaui_10g, PHYHUB_IF_RXAUI,  10000},
    {x2_10g,    PHYHUB_IF_X2,     10000},
    {x4_20g,    PHYHUB_IF_XGMII,  20000},
    {x2_10g5,   PHYHUB_IF_X2,     10500},
    {cx4_21g,   PHYHUB_IF_CX4,    21000},
    {x2_13g,    PHYHUB_IF_X2,     13000},
    {kr4_25g45, PHYHUB_IF_KR4,    25450},
    {x2_15g75,  PHYHUB_IF_X2,     15750},
    {x4_31g5,   PHYHUB_IF_XGMII,  31500},
    {kr4_31g5,  PHYHUB_IF_KR4,    31500},
    {cx2_20g,   PHYHUB_IF_CX2,    20000},
    {x2_20g,    PHYHUB_IF_X2,     20000, 21000},
    {x4_40g,    PHYHUB_IF_XGMII,  40000, 42000},
    {kr_10g,    PHYHUB_IF_KR,     10000, 11000, 12000},
    {xfi_11g,   PHYHUB_IF_XFI,    11000},
    {kr2_20g,   PHYHUB_IF_KR2,    20000, 21000, 25000},
    {cr2_20g,   PHYHUB_IF_CR2,    20000, 21000, 25000},
    {kr2_21g,   PHYHUB_IF_KR2,    21000},
    {kr4_40g,   PHYHUB_IF_KR4,    40000, 42000, 48000},
    {cr4_40g,   PHYHUB_IF_CR4,    40000},
    {kr4_42g,   PHYHUB_IF_KR4,    42000},
    {gang_100g, PHYHUB_IF_CR10,  100000},
    {gang_106g, PHYHUB_IF_CAUI,  106000},
    {gang_120g, PHYHUB_IF_CAUI,  120000},
    {gang_127g, PHYHUB_IF_CAUI,  127000},
    {x1_5g,     PHYHUB_IF_1000X,   5000},
    {x4_10g5,   PHYHUB_IF_XGMII,  10500},
    {x1_10m,    PHYHUB_IF_SGMII,     10},
    {x1_100m,   PHYHUB_IF_SGMII,    100},
    {x1_1g,     PHYHUB_IF_SGMII,   1000},
    {x1_2g5,    PHYHUB_IF_SGMII,   2500},
};
// clang-format on

constexpr bits encoding_option = pcs(0xC111, 10);

// At 125 MHz, the multipliers 87.5 and 100 stand in for 70 and 80: 70 * 156.25 and 87.5 * 125 both
// make 10937.5 MHz. The PLL's code field can't show the fractional 87.5, so qsce_pcs_pll_mode_get
// looks at the integer part too. For kr_10g the result is 11000, 12000 with the faster setting,
// and 10000 otherwise.
uint32_t rate_of(const phy& port, const id_row& row, uint32_t ref_clock) {
    const bool slow_clock = ref_clock == PHYHUB_REFCLK_125;
    const uint32_t pll_mode = slow_clock ? qsce_pcs_pll_mode_get(port.on) : port.on.get(port.pmd.pll_code);
    // Without the test for 0, kr4_42g, which has just its usual rate, would report 0 instead of
    // 42000 when the PLL multiplies by 70.
    if (row.with_pll_70 && pll_mode == (slow_clock ? qsce_pll_87p5 : qsce_pll_70)) return row.with_pll_70;
    if (row.with_pll_80 && pll_mode == (slow_clock ? qsce_pll_100 : qsce_pll_80)) return row.with_pll_80;
    return row.mbps;
}

// Returns the type of the interface. If a speed id is used for several media, the lanes' configuration usually decides.
uint32_t type_of(const phy& port, const id_row& row, const uc_lane_config& lane) {
    const bool cable = lane.media == media_cable, fibre = lane.media == media_optical;
    switch (row.id) {
    case slow_1g:
    case x1_1g:
    case x1_2g5: return fibre ? PHYHUB_IF_1000X : PHYHUB_IF_SGMII;
    case slow_2g5: return fibre ? PHYHUB_IF_SR : PHYHUB_IF_SGMII;
    case kr_10g:
        // Autonegotiation is checked before the medium, so a lane that has it enabled counts as KR
        // even if its medium is fibre or cable.
        if (qsce_pcs_an_get(port.first_lane().on).enable) return PHYHUB_IF_KR;
        return fibre ? PHYHUB_IF_SFI : cable ? PHYHUB_IF_CR : lane.equaliser ? PHYHUB_IF_KR : PHYHUB_IF_XFI;
    case xfi_11g: return fibre ? PHYHUB_IF_SFI : PHYHUB_IF_XFI;
    case kr2_20g: return cable ? PHYHUB_IF_CR2 : PHYHUB_IF_KR2;
    case kr4_40g:
        if (fibre) return PHYHUB_IF_SR4;
        // A backplane with the encoding option is KR4 whether or not the equaliser is on. Without
        // the option, the equaliser decides between KR4 and XLAUI below.
        if (lane.media == media_backplane && port.on.get(encoding_option)) return PHYHUB_IF_KR4;
        [[fallthrough]];
    case kr4_42g: return cable ? PHYHUB_IF_CR4 : lane.equaliser ? PHYHUB_IF_KR4 : PHYHUB_IF_XLAUI;
    case gang_100g:
    case gang_106g:
    case gang_120g:
    case gang_127g: return cable ? PHYHUB_IF_CR10 : fibre ? PHYHUB_IF_SR10 : PHYHUB_IF_CAUI;
    default: return row.type;
    }
}

interface_rate qsce_speed_id_to_interface(const phy& port, uint32_t ref_clock, const uc_lane_config& lane) {
    const lanes& on = port.on;
    // With the PCS bypassed, the table isn't used: the rate is the VCO's frequency divided by the
    // oversampling, so about 10312 MHz with an oversampling of 2 gives 5156.
    if (on.get(pcs_bypassed(on)))
        return {PHYHUB_IF_RAW, qsce_pll_mode_to_vco(qsce_pcs_pll_mode_get(on), ref_clock) / qsce_oversampling(on)};

    const id_row* const row = std::ranges::find(ids, on.get(reg::final_speed_id), &id_row::id);
    // An id without a row, such as `none`, gives SGMII at rate 0. This return has to come before
    // the row is dereferenced.
    if (row == std::end(ids)) return {PHYHUB_IF_SGMII, 0};

    // Both ids have 10000 in the table, but a forced oversampling of two halves that rate. The
    // type is then RXAUI for x2_10g as well, although its row says X2.
    const bool is_rxaui = row->id == rxaui_10g || row->id == x2_10g;
    if (is_rxaui && on.get(port.pmd.osr_forced) && on.get(port.pmd.osr_mode) == qsce_osr_twice)
        return {PHYHUB_IF_RXAUI, 5000};
    return {type_of(port, *row, lane), rate_of(port, *row, ref_clock)};
}

}

// Converts the PMD's mode to the general mode and then to a factor, whose thousandths are dropped.
// The factor starts at 1 so that the caller doesn't divide by 0 if a conversion fails without
// writing a result.
uint32_t qsce_oversampling(const lanes& on) {
    uint32_t mode = 0, whole = 1, thousandths = 0;
    on.fail(phyhub_osr_mode_from_pmd(osr_mode_get(qsce_pmd, on), mode));
    on.fail(phyhub_osr_mode_to_os(static_cast<int32_t>(mode), whole, thousandths));
    return whole;
}

// The lane configuration is read once from the firmware, so the type and the media flags are based
// on the same reading.
phyhub_phy_inf_config_t qsce_phy_interface_config_get(const phy& port, uint32_t ref_clock) {
    const uc_lane_config lane = phy_firmware_lane_config_get(port);
    const auto [type, mbps] = qsce_speed_id_to_interface(port, ref_clock, lane);
    return {type, mbps, media_mode(lane) | (port.on.get(encoding_option) ? PHYHUB_MODE_ALTERNATIVE : 0), ref_clock};
}

}
