#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"

namespace serdes {
namespace {

void take_raw_rate(const phy& port, const phyhub_phy_inf_config_t& config, speed_choice& choice) {
    int refusal = 0;
    const pll_rate rate = speed_to_pll(port.pmd, {port.on.access(), refusal}, config.ref_clock, config.data_rate);
    if (refusal != 0) return port.on.fail(port.core.speed.unknown_raw_rate);

    choice.multiplier = pll_code_to_divider(rate.pll_code);
    choice.osr_mode = rate.osr_mode;
}

void take_pll_override(const phy& port, const phyhub_pll_override_t& table, speed_choice& choice) {
    const auto setting = pll_override_lookup(table, port.place().first, 0);
    if (!setting) return;
    if (setting->pll_code > port.pmd.pll_code.mask()) return port.on.fail(PHYHUB_E_VALUE);

    choice.multiplier = pll_code_to_divider(setting->pll_code);
    if (setting->has_osr_mode()) choice.osr_mode = setting->osr_mode;
}

speed_choice plan_speed(const phy& port, const phyhub_phy_inf_config_t& config) {
    const auto& speed = port.core.speed;
    speed_choice choice = choose_speed(port.core, config, port.place().count, phy_firmware_lane_config_get(port));
    speed.prepare(port, config, choice);
    if (config.type == PHYHUB_IF_RAW) {
        take_raw_rate(port, config, choice);
    } else if (config.pll_override && speed.takes_pll_override) {
        take_pll_override(port, *config.pll_override, choice);
    }
    return choice;
}

// 25G with its own kind of RS FEC has a speed id of its own. Returns that id if both directions use this FEC, and
// otherwise ID.
speed_id with_fec(const phy& port, speed_id id) {
    const lanes first = port.first_lane().on;
    if (id == id_25g && is_model_21(first) && first.get(reg::tx_rs_fec) == rs_fec_25g &&
        first.get(reg::rx_rs_fec) == rs_fec_25g)
        return id_25g_rs;
    return id;
}

uint32_t line_rate(uint32_t vco, uint32_t osr_mode) {
    switch (osr_mode) {
    case 8: return vco * 1000 / 16500; // the two modes for 1G divide by 16.5 and by 20.625
    case 12: return vco * 1000 / 20625;
    default: return vco >> osr_mode;
    }
}

// Returns the exact type of the interface. After autonegotiation, the speed id distinguishes backplane from cable.
// Otherwise the medium in the lanes' configuration decides.
uint32_t type_by_medium(uint32_t type, const phyhub_phy_inf_config_t& config, const phyhub_autoneg_state_t& an) {
    const auto by_medium = [&](uint32_t fibre, uint32_t cable, uint32_t board) {
        if (an.control.enable) return type;
        return config.modes & PHYHUB_MODE_OPTICAL ? fibre : config.modes & PHYHUB_MODE_COPPER ? cable : board;
    };
    switch (type) {
    case PHYHUB_IF_KR:
        if (config.data_rate == 10000) return by_medium(PHYHUB_IF_SFI, PHYHUB_IF_CR, PHYHUB_IF_XFI);
        return by_medium(PHYHUB_IF_SR, PHYHUB_IF_CR, type);
    case PHYHUB_IF_KR2: return by_medium(PHYHUB_IF_SR2, PHYHUB_IF_CR2, type);
    case PHYHUB_IF_KR4: return by_medium(PHYHUB_IF_SR4, PHYHUB_IF_CR4, type);
    case PHYHUB_IF_SGMII: return an.done ? PHYHUB_IF_KX : config.modes & PHYHUB_MODE_OPTICAL ? PHYHUB_IF_1000X : type;
    default: return type;
    }
}

}

void phy_interface_config_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config) {
    const lanes& on = port.on;
    const auto& speed = port.core.speed;
    const bool has_pcs = config.type != PHYHUB_IF_RAW;
    on.set({{reg::speed_runs, 0}, {port.pmd.lane_released, 0}});
    if (has_pcs || !speed.raw_keeps_bypass) on.set(port.pmd.pcs_bypass, 0);
    port_mode_update(on);

    const speed_choice choice = plan_speed(port, config);
    osr_mode_set(port.pmd, on, choice.osr_mode);
    if (speed.pll_multiplier(port) != choice.multiplier) {
        if (flags & PHYHUB_KEEP_PLL) return on.fail(PHYHUB_E_VALUE);
        port.all_lanes().on.set(reg::speed_runs, 0); // a change of the PLL stops the other ports too
        speed.change_pll(port, config.ref_clock, choice.multiplier);
    }
    if (has_pcs) speed_start(port, with_fec(port, choice.id));
    lane_config_write(port, choice.lane);
    on.set(port.pmd.lane_released, 1);
}

interface_rate running_interface(const phy& port, uint32_t ref_clock) {
    const lanes& on = port.on;
    if (on.get(pcs_bypassed(on))) {
        const uint32_t vco = vco_mhz(ref_clock, port.driver.phy_pll_multiplier_get(port));
        return {PHYHUB_IF_RAW, line_rate(vco, osr_mode_get(port.pmd, on))};
    }
    const uint32_t id = on.get(reg::final_speed_id);
    return speed_id_to_interface(port.core, id, ref_clock, on.get(port.pmd.pll_code));
}

phyhub_phy_inf_config_t phy_interface_config_get(const phy& port, uint32_t ref_clock) {
    auto [type, mbps] = running_interface(port, ref_clock);
    const uc_lane_config lane = phy_firmware_lane_config_get(port);
    const phyhub_autoneg_state_t an = phy_autoneg_get(port);
    if (mbps == 40000 && !lane.equaliser && lane.media == media_backplane)
        type = port.place().count == 2 ? PHYHUB_IF_XLAUI2 : PHYHUB_IF_XLAUI;
    if (mbps == 100000 && lane.second_equaliser && lane.media == media_backplane && !an.done) type = PHYHUB_IF_CAUI4;

    phyhub_phy_inf_config_t config = {.data_rate = mbps, .modes = media_mode(lane), .ref_clock = ref_clock};
    config.type = type_by_medium(type, config, an);
    return config;
}

}
