// From what a qsce core runs back to an interface.
#include "port/serdes/phyhub.h"
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

struct id_row {
    uint8_t id, type;
    uint32_t mbps, with_pll_70 = 0, with_pll_80 = 0; // or their like for the slower reference clock
};

// clang-format off
constexpr id_row ids[] = {
    { 1, PHYHUB_IF_SGMII,    10}, {53, PHYHUB_IF_SGMII,    10}, { 2, PHYHUB_IF_SGMII,   100}, {54, PHYHUB_IF_SGMII,   100},
    { 3, PHYHUB_IF_SGMII,  1000}, {55, PHYHUB_IF_SGMII,  1000}, { 6, PHYHUB_IF_SGMII,  2500}, {56, PHYHUB_IF_SGMII,  2500},
    { 4, PHYHUB_IF_CX,     1000}, { 5, PHYHUB_IF_KX,     1000}, { 7, PHYHUB_IF_SR,     5000}, {49, PHYHUB_IF_1000X,  5000},
    { 8, PHYHUB_IF_CX4,   10000}, { 9, PHYHUB_IF_KX4,   10000}, {10, PHYHUB_IF_XGMII, 10000}, {50, PHYHUB_IF_XGMII, 10500},
    {11, PHYHUB_IF_XGMII, 13000}, {12, PHYHUB_IF_XGMII, 15000}, {13, PHYHUB_IF_XGMII, 16000}, {14, PHYHUB_IF_CX4,   20000},
    {15, PHYHUB_IF_RXAUI, 10000}, {16, PHYHUB_IF_X2,    10000}, {17, PHYHUB_IF_XGMII, 20000}, {18, PHYHUB_IF_X2,    10500},
    {19, PHYHUB_IF_CX4,   21000}, {20, PHYHUB_IF_X2,    13000}, {21, PHYHUB_IF_KR4,   25450}, {22, PHYHUB_IF_X2,    15750},
    {23, PHYHUB_IF_XGMII, 31500}, {24, PHYHUB_IF_KR4,   31500}, {25, PHYHUB_IF_CX2,   20000}, {29, PHYHUB_IF_XFI,   11000},
    {32, PHYHUB_IF_KR2,   21000}, {34, PHYHUB_IF_CR4,   40000}, {35, PHYHUB_IF_KR4,   42000}, {36, PHYHUB_IF_CR10, 100000},
    {37, PHYHUB_IF_CAUI, 106000}, {38, PHYHUB_IF_CAUI, 120000}, {39, PHYHUB_IF_CAUI, 127000},
    {26, PHYHUB_IF_X2,    20000, 21000},
    {27, PHYHUB_IF_XGMII, 40000, 42000},
    {28, PHYHUB_IF_KR,    10000, 11000, 12000},
    {30, PHYHUB_IF_KR2,   20000, 21000, 25000},
    {31, PHYHUB_IF_CR2,   20000, 21000, 25000},
    {33, PHYHUB_IF_KR4,   40000, 42000, 48000},
};
// clang-format on

constexpr bits encoding_option = pcs(0xC111, 10);

uint32_t rate_of(const phy& port, const id_row& row, uint32_t ref_clock) {
    const bool slow_clock = ref_clock == PHYHUB_REFCLK_125;
    const uint32_t pll_mode = slow_clock ? qsce_pcs_pll_mode_get(port.on) : port.on.get(port.pmd.pll_code);
    if (row.with_pll_70 && pll_mode == (slow_clock ? 17 : 12)) return row.with_pll_70;
    return row.with_pll_80 && pll_mode == (slow_clock ? 15 : 13) ? row.with_pll_80 : row.mbps;
}

// Most ids serve several media.
uint32_t type_of(const phy& port, const id_row& row, const uc_lane_config& lane) {
    const bool cable = lane.media == 1, fibre = lane.media == 2;
    if (row.mbps >= 100000) return cable ? PHYHUB_IF_CR10 : fibre ? PHYHUB_IF_SR10 : PHYHUB_IF_CAUI;

    switch (row.id) {
    case 3:
    case 55:
    case 56: return fibre ? PHYHUB_IF_1000X : PHYHUB_IF_SGMII;
    case 6: return fibre ? PHYHUB_IF_SR : PHYHUB_IF_SGMII;
    case 28:
        if (qsce_phy_autoneg_get(port).control.enable) return PHYHUB_IF_KR;
        return fibre ? PHYHUB_IF_SFI : cable ? PHYHUB_IF_CR : lane.equaliser ? PHYHUB_IF_KR : PHYHUB_IF_XFI;
    case 29: return fibre ? PHYHUB_IF_SFI : PHYHUB_IF_XFI;
    case 30: return cable ? PHYHUB_IF_CR2 : PHYHUB_IF_KR2;
    case 33:
        if (fibre) return PHYHUB_IF_SR4;
        if (lane.media == 0 && port.on.get(encoding_option)) return PHYHUB_IF_KR4;
        [[fallthrough]];
    case 35: return cable ? PHYHUB_IF_CR4 : lane.equaliser ? PHYHUB_IF_KR4 : PHYHUB_IF_XLAUI;
    default: return row.type;
    }
}

interface_rate qsce_speed_id_to_interface(const phy& port, uint32_t ref_clock, const uc_lane_config& lane) {
    const lanes& on = port.on;
    if (on.get(pcs_bypassed(on)))
        return {PHYHUB_IF_RAW, qsce_pll_mode_to_vco(qsce_pcs_pll_mode_get(on), ref_clock) / qsce_oversampling(on)};

    const id_row* const row = std::ranges::find(ids, on.get(reg::final_speed_id), &id_row::id);
    if (row == std::end(ids)) return {PHYHUB_IF_SGMII, 0};

    const bool is_rxaui = row->id == 15 || row->id == 16;
    if (is_rxaui && on.get(port.pmd.osr_forced) && on.get(port.pmd.osr_mode) == 1) return {PHYHUB_IF_RXAUI, 5000};
    return {type_of(port, *row, lane), rate_of(port, *row, ref_clock)};
}

}

uint32_t qsce_oversampling(const lanes& on) {
    uint32_t mode = 0, whole = 1, thousandths = 0;
    on.fail(phyhub_osr_mode_from_pmd(osr_mode_get(qsce_pmd, on), mode));
    on.fail(phyhub_osr_mode_to_os(static_cast<int32_t>(mode), whole, thousandths));
    return whole;
}

phyhub_phy_inf_config_t qsce_phy_interface_config_get(const phy& port, uint32_t ref_clock) {
    const uc_lane_config lane = phy_firmware_lane_config_get(port);
    const auto [type, mbps] = qsce_speed_id_to_interface(port, ref_clock, lane);
    return {type, mbps, media_mode(lane) | (port.on.get(encoding_option) ? PHYHUB_MODE_ALTERNATIVE : 0), ref_clock};
}

}
