// The operations of the chip's internal SerDes, and of the XGXS, its interface for 10G.
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"

using namespace vlink;

namespace {

constexpr reg cl73_control = own(0), cl73_pause = own(0x10), cl73_offer = own(0x11), cl73_partner_pause = own(0x13);
constexpr reg mii_control = own(0xFFE0), mii_offer = own(0xFFE4), mii_partner = own(0xFFE5);
constexpr reg fiber_control = own(serdes_reg::fiber_control), forced_speed = own(serdes_reg::forced_speed);
constexpr reg cl73_partner_offer = own(0x14), general_status = own(0x812B), detection_of_1g = own(0x8305);
constexpr uint32_t autoneg_done = 0x3, by_cl73 = 0x11, is_full = 0x8;

constexpr uint32_t mdio_frame_start = 0x10338, mdio_device = 0x1033C, xgxs_stride = 24;

uint32_t duplex_bit(handle on) { return when(on.is_full_duplex(), control::full_duplex); }

void vlink_serdes_an_set(handle on, const vlink_vars_t& vars, bool cl73) {
    constexpr uint32_t fiber = 1, signal_detect = 0xC, auto_detect = 0x10;
    const bool automatic = vars.line_speed == 0;
    on.play({automatic ? set(mii_control, control::autoneg) : clear(mii_control, control::negotiate),
             change(fiber_control, signal_detect | auto_detect, fiber | when(automatic, auto_detect)),
             change(own(serdes_reg::next_pages), 3, when(automatic, 3))});
    if (cl73) {
        on.play({write(own(0x8370), 0x000E), write(own(0x8372), 0xE000),
                 set(cl73_offer, when(on.can(can_10g), 0x40) | when(on.can(can_1g), 0x20))});
    }
    on.write(cl73_control, when(cl73, control::autoneg));
}

void vlink_restart_autoneg(handle on, bool cl73) {
    on.trace("vlink_restart_autoneg\n");
    const reg at = cl73 ? cl73_control : mii_control;
    const uint32_t before = on.read(at);
    if (!cl73) on.trace("vlink_restart_autoneg mii_control before = 0x%x\n", before);
    on.write(at, before | control::negotiate);
}

void vlink_serdes_sgmii_set(handle on, const vlink_vars_t& vars) {
    on.change(fiber_control, 0x31, 0x8);
    if (vars.line_speed == 0) return vlink_restart_autoneg(on, false);

    const uint32_t speed = sgmii_speed_bits(vars.line_speed);
    if (speed == no_sgmii_speed) on.trace("Invalid line_speed 0x%x\n", vars.line_speed);
    on.change(mii_control, control::mode, when(speed != no_sgmii_speed, speed) | duplex_bit(on));
}

void vlink_serdes_forced_speed_set(handle on, const vlink_vars_t& vars) {
    on.change(mii_control, control::mode, duplex_bit(on));
    const uint32_t before = on.read(forced_speed);
    on.trace("MDIO_REG_BANK_SERDES_DIGITAL = 0x%x\n", before);
    const uint32_t beyond_1g = vars.line_speed == 10000 ? 0x6014 : 0x6010;
    on.write(forced_speed, (before & ~0x1Fu) | when(sgmii_speed_bits(vars.line_speed) == no_sgmii_speed, beyond_1g));
}

void vlink_serdes_preemphasis_set(handle on) {
    for (uint32_t lane = 0; lane < 4; ++lane)
        on.write(own(serdes_reg::rx_equalizer(lane)), on.phy.rx_preemphasis[lane]);
    for (uint32_t lane = 0; lane < 4; ++lane) on.write(own(serdes_reg::tx_driver(lane)), on.phy.tx_preemphasis[lane]);
}

void negotiate(handle on, const vlink_vars_t& vars) {
    const bool cl73 = on.is_only_phy() || on.params.loopback_mode == loopback_xgxs;
    const uint32_t beyond_1g = when(on.can(can_2500m), 1) | when(on.can(can_10g), 0x10);
    on.play({note("not SGMII, AN\n"), write(own(serdes_reg::offer_beyond_1g), beyond_1g), write(own(0x832B), 0x400),
             write(mii_offer, vars.ieee_fc), change(cl73_pause, pause_bits, pause_offer(vars.ieee_fc))});
    vlink_serdes_an_set(on, vars, cl73);
    vlink_restart_autoneg(on, cl73);
}

bool vlink_serdes_parallel_detect(handle on) {
    if (!on.is_automatic()) return false;
    if (on.read_latched(detection_of_1g) & 2) {
        on.trace("1G parallel detect link on port %d\n", on.params.port);
        return true;
    }
    if (!(on.read(own(serdes_reg::detection_of_10g)) & 0x8000)) return false;
    on.trace("10G parallel detect link on port %d\n", on.params.port);
    return true;
}

void vlink_serdes_pause_read(handle on, vlink_vars_t& vars, uint32_t general) {
    const bool cl73 = has_all(general, by_cl73);
    const uint32_t code = cl73 ? read_pause_code(on, cl73_pause, cl73_partner_pause, pause_at)
                               : read_pause_code(on, mii_offer, mii_partner, cl37_pause_at);
    on.trace(cl73 ? "pause_result CL73 0x%x\n" : "pause_result CL37 0x%x\n", code);
    vlink_pause_result_apply(vars, code);
}

void vlink_serdes_fc_resolve(handle on, vlink_vars_t& vars, uint32_t general) {
    if (on.phy.req_flow_ctrl != flow_auto && on.is_automatic()) vlink_serdes_pause_read(on, vars, general);
    if (!take_fixed_flow(on, vars) && general & autoneg_done && !(vars.phy_flags & sgmii_mode)) {
        if (vlink_serdes_parallel_detect(on)) {
            vars.flow_ctrl = on.params.forced_flow_ctrl;
            return;
        }
        vlink_serdes_pause_read(on, vars, general);
    }
    on.trace("flow_ctrl 0x%x\n", vars.flow_ctrl);
}

// Changes from clause 73 to clause 37 if the partner sends a signal but negotiates only by clause 37.
void vlink_check_fallback_to_cl37(handle on) {
    on.trace("vlink_check_fallback_to_cl37\n");
    if (const uint32_t receiver = on.read(own(0x80B0)); !(receiver & 0x8000)) {
        on.trace("Signal is not detected. Restoring CL73.rx_status(0x80b0) = 0x%x\n", receiver);
        on.write(cl73_control, control::autoneg);
        return;
    }
    if (const uint32_t state = on.read(own(0x8371)); !has_all(state, 0x500))
        return on.trace("CL73 state-machine is not stable. ustat_val(0x8371) = 0x%x\n", state);
    if (const uint32_t received = on.read(own(0x8330)); !has_all(received, 0x610))
        return on.trace("No CL37 FSM were received. misc_rx_status(0x8330) = 0x%x\n", received);

    on.write(cl73_control, 0);
    vlink_restart_autoneg(on, false);
    on.trace("Disabling CL73, and restarting CL37 autoneg\n");
}

}

result vlink_serdes_config_init(handle on, vlink_vars_t& vars) {
    if (vars.phy_flags & sgmii_mode) {
        on.trace("SGMII\n");
        vlink_serdes_sgmii_set(on, vars);
        return done;
    }
    if (on.is_only_phy() && on.has(own_preemphasis)) vlink_serdes_preemphasis_set(on);
    if (vars.line_speed == 0 && !(on.is_only_phy() && on.params.loopback_mode == loopback_external)) {
        negotiate(on, vars);
        return done;
    }
    on.trace("not SGMII, no AN\n");
    vlink_serdes_an_set(on, vars, false);
    vlink_serdes_forced_speed_set(on, vars);
    return done;
}

uint8_t vlink_serdes_read_status(handle on, vlink_vars_t& vars) {
    const uint32_t general = on.read(general_status);
    const bool up = general & has_link;
    const uint16_t duplex = general & is_full ? duplex_full : duplex_half;
    on.trace("gp_status 0x%x, is_link_up %d, speed_mask 0x%x\n", general, up, general & speed_field_bits);
    if (const result ended = vlink_gp_status_apply(on, vars, up, general & speed_field_bits, duplex)) return ended;

    if (on.is_only_phy() && up) {
        vars.duplex = duplex;
        vlink_serdes_fc_resolve(on, vars, general);
        vars.link_status |= when(on.is_automatic() && general & autoneg_done, status::an_complete) |
                            when(vlink_serdes_parallel_detect(on), status::parallel_detection);
    }
    if (on.is_only_phy() && !up && on.is_automatic()) vlink_check_fallback_to_cl37(on);
    report_partner_speeds(on, vars, cl73_partner_offer, own(serdes_reg::partner_beyond_1g));
    trace_link(on, vars);
    return done;
}

void vlink_serdes_link_reset(handle on) {
    constexpr uint32_t assert_resets = 0xA5A8;
    on.set_grc(assert_resets, 0x1FFu << 16 * on.params.port);
}

void vlink_xgxs_config_loopback(handle on) {
    if (on.phy.req_line_speed == 1000)
        return on.play({note("XGXS 1G loopback enable\n"), set(dte_xs(0xFFE0), control::loopback)});

    on.trace("XGXS 10G loopback enable\n");
    const uint32_t device = on.of_port(mdio_device, xgxs_stride), before = on.grc(device);
    on.set_grc(device, dte_xs(0).device);
    on.play({write(dte_xs(0xFFDE), 0x2800), write(dte_xs(0), 0x6041), wait_ms(200), select_lane});
    on.set_grc(device, before);
}

void vlink_xgxs_phy_specific_func(handle on, uint32_t action) {
    if (action != action_init) return;
    on.set_grc(on.of_port(mdio_frame_start, xgxs_stride), 0);
    on.set_grc(on.of_port(mdio_device, xgxs_stride), on.phy.device);
}
