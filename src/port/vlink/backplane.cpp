// The QP31, a PHY for 1G, 2.5G and 10G over a backplane.
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"

using namespace vlink;

namespace {

constexpr reg chip_revision = pma(0xC801), xaui_status = pma(0xC841);

constexpr step forced_10g[] = {write(pma_control, control::speed_10g), write(pma_type, type_10g_kr),
                               write(training_control, 0), write(an_control, 0), note("Forced speed 10G on QP3X\n")};

bool swaps_polarity(handle on) { return on.params.lane_config & 1 << 16; }

bool vlink_QP31_is_rev_102(handle on) { return on.read(chip_revision) == 1 && on.read(version_low) == 0x102; }

// Waits until the XAUI side of the PHY, which faces the chip, is ready. Only the first revision of the PHY needs this
// wait, and only if the link doesn't run at 1G or 2.5G. Fails if the XAUI side isn't ready in time.
result vlink_QP31_xaui_workaround(handle on) {
    constexpr uint32_t slow_speeds_down = 0x6000, busy = 0x8000;
    constexpr chip::patience patience = {1000, 3000};
    if (on.read(chip_revision) != 0) return done;

    const auto seen = on.poll(
        link_by_speed, [](uint32_t links) { return !has_all(links, slow_speeds_down | busy); }, patience);
    if (!has_all(seen.value, slow_speeds_down)) {
        on.trace("XAUI work-around not required\n");
        return done;
    }
    if (seen.arrived) on.trace("bit 15 went off\n");
    const auto is_over = [](uint32_t value) { return has_all(value, 0x8000); };
    const bool completed = seen.arrived && on.poll(xaui_status, is_over, patience).arrived;
    on.trace(completed ? "XAUI workaround has completed\n" : "Warning: XAUI work-around timeout !!!\n");
    return completed ? done : failed;
}

void vlink_QP31_cl37_pause_read(handle on, vlink_vars_t& vars) {
    if (on.phy.req_line_speed == 10 || on.phy.req_line_speed == 100) {
        vars.flow_ctrl = on.phy.req_flow_ctrl;
        return;
    }
    if (!vlink_ext_phy_fc_resolve(on, vars) || vars.flow_ctrl != flow_none) return;

    const uint32_t code = read_pause_code(on, cl37_offer, cl37_partner, cl37_pause_at);
    vlink_pause_result_apply(vars, code);
    on.trace("Ext PHY CL37 pause result 0x%x\n", code);
}

uint32_t speeds_offered(handle on) {
    if (!on.is_automatic()) return on.phy.req_line_speed == 10000 ? offers_10g : offers_1g;
    const uint32_t offer = when(on.can(can_10g), offers_10g) | when(on.can(can_1g | can_2500m), offers_1g);
    on.trace("QP3x autoneg val = 0x%x\n", offer);
    return offer;
}

void negotiate(handle on, vlink_vars_t& vars) {
    const uint32_t offer = speeds_offered(on);
    const bool wants_2500m = on.wants(2500, can_2500m);
    on.play({write(training_control, with_training), write(an_offer, offer),
             note(wants_2500m ? "Add 2.5G\n" : "Disable 2.5G\n")});
    on.change(an(serdes_reg::offer_beyond_1g), 1, wants_2500m && on.read(chip_revision) != 0);
    on.play({set(cl37_offer, on.is_full_duplex() ? cl37_full_duplex : cl37_half_duplex),
             write(cl37_control, control::autoneg)});
    if (vlink_QP31_is_rev_102(on)) on.write(pma(0xCA1B), 0xFB0C);

    on.set(an_last_word, 0x8000);
    vlink_ext_phy_an_advertise(on, vars);
    on.play({wait_ms(500), write(an_control, control::negotiate)});
    on.trace("QP3x Autoneg Restart: Advertise 1G=%x, 10G=%x\n", has_all(offer, offers_1g), has_all(offer, offers_10g));
}

void clear_alarms(handle on) {
    on.trace("QP13 LASI status 0x%x\n", on.read(lasi_status));
    const uint32_t before = on.read(status_of_10g);
    on.trace("QP3x PCS status 0x%x->0x%x\n", before, on.read(status_of_10g));
    on.read(message_out);
    on.trace("KR 0x9003 0x%x\n", on.read(rx_alarm));
    on.trace("KR PCS status 0x%x\n", on.read(status_of_10g));
}

void tune_receiver(handle on) {
    const uint32_t at_1g = on.read_latched(status_of_1g), before = on.read(pma_status), now = on.read(pma_status);
    on.trace("KR PMA status 0x%x->0x%x,an_link_status=0x%x\n", before, now, at_1g);
    if ((now & has_link || at_1g & has_1g_link) && vlink_QP31_is_rev_102(on))
        on.play({write(pma(0xCA1D), 0x26BC), write(pma(0xCA46), 0x0333)});
}

void take_link(handle on, vlink_vars_t& vars, uint16_t speed) {
    vars.line_speed = speed;
    if (swaps_polarity(on)) {
        if (speed == 1000) on.trace("Swapping 1G polarity forthe QP31\n");
        on.change(phy_xs(0x80FA), 8, when(speed == 1000, 8));
    }
    vlink_ext_phy_an_status(on, vars);
    vlink_QP31_cl37_pause_read(on, vars);
    vars.duplex = duplex_full;
}

}

result vlink_QP31_config_init(handle on, vlink_vars_t& vars) {
    on.play({note("Init QP31\n"), gpio(power_pin, true), gpio(reset_pin, true)});
    vlink_QP31_phy_specific_func(on, action_init);

    vars.ieee_fc = vlink_ieee_fc_get(on);
    const uint32_t page = (on.read(cl37_offer) & ~cl37_pause) | (vars.ieee_fc & cl37_pause);
    on.trace("Ext phy AN advertize cl37 0x%x\n", page);
    on.play({write(cl37_offer, page), wait_ms(500), touch(message_out)});
    on.trace("Before rom RX_ALARM(port1): 0x%x\n", on.read(rx_alarm));

    if (swaps_polarity(on)) on.play({note("Swapping polarity for the QP31\n"), set(pma(0xCD08), 0x600)});
    enable_kam_if_wanted(on, an(serdes_reg::next_pages));
    if (on.params.loopback_mode == loopback_external) {
        on.play(forced_10g);
    } else {
        negotiate(on, vars);
    }
    return done;
}

uint8_t vlink_QP31_read_status(handle on, vlink_vars_t& vars) {
    clear_alarms(on);
    const uint32_t line = on.read_latched(pma_status);
    on.trace("PMA_REG_STATUS=0x%x\n", line);
    if (line & has_link && on.phy.req_line_speed != 10000 && vlink_QP31_xaui_workaround(on) != done) return 0;

    tune_receiver(on);
    const uint16_t speed = read_line_speed(on, can_10g | can_2500m | can_1g);
    if (speed != 0) take_link(on, vars, speed);
    if (vars.link_status & status::an_complete)
        report(vars, on.read(an_partner_offer), {{offers_1g, status::partner_1g}, {offers_10g, status::partner_10g}});
    return speed != 0;
}

void vlink_QP31_link_reset(handle on) {
    on.trace("Setting QP31 port %d into low power mode\n", on.params.port);
    on.play({gpio(power_pin, false)});
}

void vlink_QP31_phy_specific_func(handle on, uint32_t action) {
    if (action == action_init) on.play({write(rx_alarm_control, 4), write(lasi_control, 4)});
}
