/*
 * Starts and stops autonegotiation, and reads its state back. phy_autoneg_set checks the request
 * before its first write. Then it clears speed_runs, tells the microcode about the core and the
 * lanes, and calls pcs_an_set on the port's first lane, which sets up the PCS. When
 * autonegotiation ends, speed_runs is set again, before or after the PCS is switched off,
 * depending on the family. The table `kinds` gives the register values for a mode, and
 * running_mode goes the other way, from the registers to the mode.
 */
#include "port/serdes/operations/autoneg.h"
#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include <algorithm>

namespace serdes {
namespace {

// clang-format off
constexpr bits oui_high  = pcs(0x9240),     oui_low   = pcs(0x9241);
constexpr bits oui_mode  = pcs(0xC1E2); // exists only in model 21
constexpr bits next_page = pcs(0xC1C4, 10), page_code = pcs(0xC1C5);
constexpr bits an_option = pcs(0xC1C6, 1);
// clang-format on

constexpr uint32_t cl73 = 1, vendor_pages = 2, next_pages = 4; // bits of the field an_kinds
constexpr phyhub_autoneg_oui_t next_page_oui = {0x6A737D, {1, 1}};

struct an_kind {
    uint32_t mode, kinds;
    uint16_t page_code, error_timer;
    bool sends_oui;
};

// clang-format off
constexpr an_kind kinds[] = {
    {PHYHUB_AN_CL73,            cl73,                0, 0,      false}, // also used for a mode that has no row here
    {PHYHUB_AN_CL73_NEXT_PAGES, cl73 | next_pages,   3, 0x1A10, false},
    {PHYHUB_AN_VENDOR,          cl73 | vendor_pages, 0, 0xFFF0, false},
    {PHYHUB_AN_CL73_AND_OUI,    cl73 | next_pages,   3, 0,      true},
    {PHYHUB_AN_OUI,             cl73 | next_pages,   3, 0,      true},
};
// clang-format on

const an_kind& kind_of(uint32_t mode) {
    const auto found = std::ranges::find(kinds, mode, &an_kind::mode);
    return found == std::end(kinds) ? kinds[0] : *found;
}

// Tells the PCS whether this port is the only one of its core.
void single_port_set(const phy& port, bool single) {
    constexpr uint32_t clock_156 = 3;
    if (single) {
        // A single port takes the whole core, so speed_runs is cleared on all four lanes. In the
        // other case, it is set only on the port's own lanes.
        port.all_lanes().on.set(reg::speed_runs, 0);
    } else {
        port.on.set(reg::speed_runs, 1);
    }
    port.on.set_together({{reg::single_port, single}, {reg::ref_clock, clock_156}});
}

bool another_port_negotiates(const phy& port) {
    return std::ranges::any_of(port.on.with_mask(~port.on.mask() & 0xF).each(),
                               [&](const lanes& lane) { return uc_lane_config_get(port.pmd, lane).an_enabled != 0; });
}

// Tells the microcode that this port begins or ends autonegotiation. The flag for the whole core stays set while
// another port of the core negotiates.
void tell_core(const phy& port, bool enable, bool whole_core) {
    uc_core_config config = phy_firmware_core_config_get(port);
    // When a port stops, the flag stays 1 only if it was 1 and another port still negotiates. Then
    // nothing has changed, so the write below is skipped and core_released isn't touched.
    const uint32_t flag = enable || (config.core_cfg_from_pcs && another_port_negotiates(port));
    if (whole_core && flag != config.core_cfg_from_pcs) {
        config.core_cfg_from_pcs = flag;
        port.on.set(port.pmd.core_released, 0);
        port.on.wait(1000);
        phy_firmware_core_config_set(port, config);
        port.on.set(port.pmd.core_released, 1);
    }
    if (config.cfg_bit10) speed_override_set(port, for_autoneg, enable); // the PLL always runs at the rate for 25G here
}

void tell_lanes(const phy& port, bool enable) {
    uc_lane_config config = phy_firmware_lane_config_get(port);
    // A write would clear lane_released and wait 1 ms, so it is skipped if the lanes already have
    // the right state.
    if (config.an_from_pcs == uint32_t{enable} && config.an_enabled == uint32_t{enable}) return;

    config.an_from_pcs = config.an_enabled = enable;
    config.forced_speed = !enable;
    an_lane_config_write(port, config);
}

void training_off(const phy& port, uint32_t lanes_advertised) {
    const uint32_t first = port.place().first;
    // A count above 4 is treated as 1, so only the first lane is changed. Lanes outside the port
    // are skipped: with `first` 2, the mask 0xC and 4 advertised lanes, `i` runs from 3 down to 0,
    // but only the lanes 3 and 2 are changed.
    for (uint32_t i = lanes_advertised <= 4 ? lanes_advertised : 1; i-- > 0;) {
        if (port.on.mask() >> (first + i) & 1) pcs_training_set(port.lane(first + i), false);
    }
}

// Returns 0 if autonegotiation is off. Three modes share the kinds value 5 (cl73 | next_pages). So
// oui_mode has to tell the plain one from the other two, and these two differ in whether the base
// page has 25G.
uint32_t running_mode(const lanes& on) {
    const uint32_t running = on.get(reg::an_kinds);
    if (running == 0) return 0;
    if (!(running & next_pages)) return running & vendor_pages ? PHYHUB_AN_VENDOR : PHYHUB_AN_CL73;
    if (!is_model_21(on) || !on.get(oui_mode)) return PHYHUB_AN_CL73_NEXT_PAGES;

    const bool base_page_has_25g = on.get(reg::base_25g) || on.get(reg::base_25g_short);
    return base_page_has_25g ? PHYHUB_AN_CL73_AND_OUI : PHYHUB_AN_OUI;
}

}

void pcs_an_set(const phy& first, const pcs_an_control& control) {
    const lanes& on = first.on;
    const an_kind& kind = kind_of(control.mode);
    if (kind.sends_oui) {
        phy_autoneg_oui_set(first, next_page_oui);
        if (is_model_21(on)) on.set(oui_mode, 1);
    }
    if (control.enable) {
        on.set(reg::speed_runs, 0);
        fast_vco_update(first);
    }
    // These settings must be in place before the next write, which sets an_kinds and an_restart.
    on.set({{reg::an_error_timer, kind.error_timer},
            {next_page, kind.kinds != cl73},
            {page_code, kind.page_code},
            {an_option, control.option},
            {reg::an_cl73, 0}});
    on.set_together({{reg::an_restart, control.enable},
                     {reg::an_flags, control.flags},
                     {reg::an_kinds, control.enable ? kind.kinds : 0},
                     {reg::an_lanes, control.lanes_code}});
    // an_restart is a pulse: it is set in the same write as the new kinds, and cleared here.
    if (control.enable) on.set(reg::an_restart, 0);
}

pcs_an_control pcs_an_get(const phy& first) {
    const lanes& on = first.on;
    const uint32_t mode = running_mode(on), flags = on.get(reg::an_flags);
    // If bit 0 of the flags is set, the other bits are dropped: 3 is returned as 1, but 2 stays 2.
    return {mode, on.get(reg::an_lanes), mode != 0, on.get(an_option) != 0, flags & 1 ? 1 : flags};
}

uint32_t an_lanes_code(const lanes& on, uint32_t advertised) {
    constexpr uint32_t counts[] = {1, 2, 4, 10};
    // The code is the index in `counts`: 4 lanes give 2, and 10 lanes give 3. Another count gives
    // 4, which is past the end. The failure then makes phy_autoneg_set return before it writes.
    const auto code = static_cast<uint32_t>(std::ranges::find(counts, advertised) - counts);
    if (code == std::size(counts)) on.fail(PHYHUB_E_PARAM);
    return code;
}

void an_lane_config_write(const phy& port, const uc_lane_config& config) {
    port.on.set(port.pmd.lane_released, 0);
    port.on.wait(1000);
    lane_config_write(port, config);
    port.on.set(port.pmd.lane_released, 1);
}

void phy_autoneg_oui_set(const phy& port, const phyhub_autoneg_oui_t& oui) {
    const pcs_layout& layout = port.core.layout;
    uint32_t mask = 0, flags = 0;
    // With the flag bits 15, 14, 13 and 12 and the flags 1, 1, 0 and 0, the mask is 0xF000 and the
    // data is 0xC000. The mask protects the rest of the register, which in the default layout also
    // contains an_option.
    for (size_t i = 0; i < layout.oui_flag_bits.size(); ++i) {
        mask |= 1U << layout.oui_flag_bits[i];
        flags |= (oui.flags[i] & 1U) << layout.oui_flag_bits[i];
    }
    port.on.set(oui_low, oui.oui);
    port.on.set(oui_high, oui.oui >> 16 & 0xFF);
    port.on.modify(layout.oui_flags, static_cast<uint16_t>(mask), flags);
}

phyhub_autoneg_oui_t phy_autoneg_oui_get(const phy& port) {
    phyhub_autoneg_oui_t oui = {port.on.get(oui_low)};
    oui.oui |= port.on.get(oui_high) << 16;
    const pcs_layout& layout = port.core.layout;
    const uint32_t flags = port.on.get(layout.oui_flags);
    for (size_t i = 0; i < layout.oui_flag_bits.size(); ++i) oui.flags[i] = flags >> layout.oui_flag_bits[i] & 1;
    return oui;
}

void phy_autoneg_set(const phy& port, const phyhub_autoneg_control_t& control) {
    const lanes& on = port.on;
    if (control.flags & port.core.an.refused_flags) return on.fail(PHYHUB_E_UNAVAILABLE);
    // The number of lanes is checked when autonegotiation is switched off too, so the caller must
    // give 1, 2, 4 or 10 in both cases.
    const uint32_t lanes_code = an_lanes_code(on, control.lanes);
    if (!on.ok()) return;

    const placement place = port.place();
    const phy first = port.lane(place.first);
    // A port of four lanes fills the core, so it counts as the whole core even without the flag.
    const bool enable = control.enable, whole_core = control.flags & PHYHUB_AN_WHOLE_CORE || place.count == 4;
    const pcs_an_control of_pcs = {control.mode, lanes_code, enable, (control.flags & PHYHUB_AN_OPTION) != 0};
    on.set(reg::speed_runs, 0);
    if (whole_core) single_port_set(port, enable);
    if (enable) port_mode_set(on, place);
    tell_core(port, enable, whole_core);
    tell_lanes(port, enable);
    if (enable) {
        if (whole_core) first.on.set(port.core.layout.master_lane, place.first);
        return pcs_an_set(first, of_pcs);
    }

    // Autonegotiation ends, so the port returns to its forced speed.
    if (port.core.an.starts_speed_before_off) first.on.set(reg::speed_runs, 1);
    pcs_an_set(first, of_pcs);
    if (control.flags & PHYHUB_AN_TRAINING_OFF) training_off(port, control.lanes);
    // Families with starts_speed_before_off have already done this above, but only on the first
    // lane.
    if (!port.core.an.starts_speed_before_off) on.set(reg::speed_runs, 1);
}

phyhub_autoneg_state_t phy_autoneg_get(const phy& port) {
    const phy first = port.first_lane();
    const pcs_an_control control = pcs_an_get(first);
    // While autonegotiation is off, `done` is reported as 0, whatever an_done contains.
    return {{.mode = control.mode, .flags = control.option ? PHYHUB_AN_OPTION : 0, .enable = control.enable},
            control.enable && first.on.get(port.core.layout.an_done)};
}

phyhub_autoneg_status_t phy_autoneg_status_get(const phy& port) {
    const auto [type, mbps] = running_interface(port, port.on.get(reg::ref_clock));
    // `done` is read here even if autonegotiation is off, unlike in phy_autoneg_get.
    // running_interface returns the type first, but the status has the data rate before the type.
    return {port.on.get(reg::an_kinds) != 0, port.on.get(port.core.layout.an_done), mbps, type};
}

}
