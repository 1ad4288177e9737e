// The optical PHYs for 10G: the QP11 and QP12, and the QP21 and QP22 with their cages for SFP+ modules.
#include "port/vlink/module.h"
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"
#include "port/vlink/versions.h"

using namespace vlink;

namespace {

constexpr reg transmitter_disable = pma(9), signal_detect = pma(0xA), pcs_options = pma(0xC808);
constexpr reg processor_control = pma(0xCA10), boot_control = pma(0xCA85), xaui_power = pma(0xC842);
// Bits of the register `identifier`.
constexpr uint32_t transmitter_off = 0x8000, module_absent = 0x100, signal_lost = 0x200;
// Bits of the alarm registers and of xaui_power.
constexpr uint32_t module_alarm = 0x20, link_alarm = 4, xaui_low_power = 0xC00;

// clang-format off
constexpr step power_up[] = {
    gpio(power_pin, true), write(pma_control, control::reset | control::speed_10g), await_reset,
};
constexpr step qp11_setup[] = {
    write(pma(0xCA0A), 0x8288), write(identifier, 0x7FBF), write(pma(0xCA09), 0x0100), write(wis(0x9002), 1),
};
constexpr step qp12_negotiated[] = {
    note("XGXS QP12 AutoNeg\n"),
    write(an(0x8370), 0x040C),  write(cl37_partner, cl37_full_duplex), write(cl37_control, control::autoneg),
    write(an_offer, offers_1g), write(an_control, control::negotiate), write(rx_alarm_control, 0x0400),
    write(lasi_control, 4),
};
constexpr step qp12_10g[] = {
    note("XGXS QP12 force 10Gbps\n"), write(pcs_options, 0x0400), write(tx_alarm_control, 0), write(lasi_control, 3),
};
constexpr step qp21_boot[] = {
    note("Initializing CVNQP21\n"),
    write(pma_control, control::reset), await_reset,                      wait_ms(100),
    write(processor_control, 0x018B),   write(processor_control, 0x018A), write(boot_control, 1),
    write(processor_control, 0x0188),   wait_ms(150),
    write(boot_control, 0),             wait_ms(200),
};
constexpr step forced_1g[] = {
    note("Setting 1G force\n"), write(pma_control, control::speed_1000), write(pma_type, type_1g),
};
constexpr step qp21_clause37[] = {
    write(an_offer, offers_1g),            write(an(0x8370), 0x040C),             write(cl37_offer, cl37_full_duplex),
    write(cl37_control, control::autoneg), write(an_control, control::negotiate), write(lasi_control, 4),
    write(rx_alarm_control, 0x0400),
};
constexpr step qp22_clause37[] = {
    note("Setting 1G clause37\n"), write(an(0x8309), 0), write(cl37_control, control::negotiate | control::full_duplex),
};
constexpr step qp22_10g[] = {
    write(an(0x8309), 0x0020),              write(cl37_control, control::full_duplex),
    write(pma_control, control::speed_10g), write(pma_type, type_10g),
};
// Cuts the module's power after a fault. From then on, only a change of the module raises an alarm.
constexpr step qp22_cut_power[] = {
    write(rx_alarm_control, module_alarm), set(identifier, module_absent), touch(rx_alarm),
    write(qp22_pins, qp22_power_off),
};
// clang-format on

// Disables an alarm as long as its cause lasts, because an alarm that stays on would hide the next one.
void vlink_lasi_rx_alarm_sync(handle on, reg alarm, reg enables) { on.change(enables, 1, ~on.read_latched(alarm) & 1); }

void read_fault(handle on, vlink_vars_t& vars) {
    if (vars.line_speed == 10000 && on.read_latched(tx_alarm) & 1) vars.fault = true;
}

bool keeps_transmitter_powered(handle on) {
    const bool keeps = (on.read(shared::tx_power) & 0xFF) == 1;
    if (keeps) on.trace("Enabling TXONOFF_PWRDN_DIS\n");
    return keeps;
}

bool negotiates_1g_only(handle on) { return on.is_automatic() && on.can(can_1g) && !on.can(can_10g); }

void set_preemphasis(handle on, reg first) {
    if (!on.has(own_preemphasis)) return;
    const auto& values = on.phy.tx_preemphasis;
    on.trace("Setting TX_CTRL1 0x%x, TX_CTRL2 0x%x\n", values[0], values[1]);
    on.play({write(first, values[0]), write(pma(0xCA05), values[1])});
}

void set_equalizers(handle on) {
    for (uint32_t lane = 0; lane < 4; ++lane) {
        const reg at = phy_xs(serdes_reg::rx_equalizer(lane));
        const uint32_t value = (on.read(at) & ~7u) | (on.phy.rx_preemphasis[lane] & 7);
        on.trace("Setting RX Equalizer to CVNQP12 reg 0x%x <-- val 0x%x\n", at.number, value);
        on.write(at, value);
    }
}

// Returns the inputs that raise an alarm when they change. Their polarity is inverted after each change, so that the
// next change raises an alarm too.
uint32_t watched_inputs(handle on) { return module_absent | when(!on.has(drives_leds), signal_lost); }

void vlink_QP22_pmd_tx_set(handle on, bool off) {
    if (off && !on.has(may_stop_transmitter)) return on.trace("NOT disabling PMD transmitter\n");
    on.trace(off ? "Disabling PMD transmitter\n" : "Enabling PMD transmitter\n");
    on.write(transmitter_disable, off);
}

void vlink_QP22_speed_set(handle on) {
    const bool forces_1g = on.phy.req_line_speed == 1000 || on.phy.media_type == media_1g;
    if (!forces_1g && negotiates_1g_only(on)) return on.play(qp22_clause37);
    if (!forces_1g) return on.play(qp22_10g);

    on.play(forced_1g);
    on.trace("1.7 = 0x%x\n", on.read(pma_type));
    if (on.has_two_external()) on.set(xaui_power, xaui_low_power);
}

void take_module(handle on) {
    if (vlink_sfp_module_wait_ready(on) == done) {
        vlink_sfp_module_detect(on);
    } else {
        on.trace("SFP+ module is not initialized\n");
    }
    vlink_QP22_speed_set(on);
}

void vlink_QP22_module_event(handle on) {
    const uint32_t inputs = on.read(identifier);
    const bool absent = inputs & module_absent;
    on.trace(absent ? "MOD_ABS indication show module is absent\n" : "MOD_ABS indication show module is present\n");
    on.write(identifier, absent ? inputs & ~watched_inputs(on) : inputs | watched_inputs(on));
    const uint32_t alarm = on.read(rx_alarm);
    if (absent) {
        on.phy.media_type = media_absent;
    } else {
        take_module(on);
    }
    on.trace("QP22 RX_ALARM_STATUS 0x%x\n", alarm);
}

bool has_power_fault(handle on) {
    constexpr uint32_t power_good = 0x100;
    if (on.has(drives_leds) || on.read(qp22_pins) & power_good) return false;
    on.trace("QP22 Power fault has been detected on port %d\n", on.device().port_num + 2 * on.params.port);
    return true;
}

uint8_t read_qp22_link(handle on, vlink_vars_t& vars) {
    on.trace("Enabling QP22 TX laser\n");
    vars.line_speed = read_line_speed(on, can_10g | can_1g);
    const bool up = vars.line_speed != 0;
    read_fault(on, vars);
    if (up) {
        vlink_ext_phy_fc_resolve(on, vars);
        vars.duplex = duplex_full;
        on.trace("duplex = 0x%x\n", vars.duplex);
    }
    if (on.has_two_external() && on.phy.req_line_speed == 1000)
        on.change(xaui_power, xaui_low_power, when(!up, xaui_low_power));
    return up;
}

}

void vlink_ext_phy_link_reset_common(handle on) {
    on.play({gpio(reset_pin, false), gpio(power_pin, false), note("reset external PHY\n")});
}

result vlink_QP11_config_init(handle on, vlink_vars_t&) {
    on.trace("init QP11\n");
    on.play(power_up);
    on.play(qp11_setup);
    return done;
}

uint8_t vlink_QP11_read_status(handle on, vlink_vars_t& vars) {
    on.trace("read status QP11\n");
    for (int i = 0; i < 2; ++i) on.trace("QP11 LASI status 0x%x\n", on.read(wis(0x9005)));
    const uint32_t signal = on.read(signal_detect), lock = on.read_latched(pma(0xC809));
    on.trace("QP11 1.c809 val=0x%x\n", lock);
    if (!(signal & 1) || (lock & 0x300) != 0x200) return 0;

    vars.line_speed = 10000;
    vlink_ext_phy_fc_resolve(on, vars);
    return 1;
}

result vlink_QP12_config_init(handle on, vlink_vars_t&) {
    on.play(power_up);
    const auto started = on.poll(version_high, [](uint32_t version) { return version != 0; }, {100, 10000});
    on.trace("XGXS QP12 is initialized after %d ms\n", started.waits);
    if (on.has(own_preemphasis)) set_equalizers(on);
    if (on.phy.req_line_speed == 10000) {
        on.play(qp12_10g);
    } else {
        on.play(qp12_negotiated);
    }
    vlink_fw_ver_read_ca19(on);
    if (keeps_transmitter_powered(on)) on.set(pcs_options, 1);
    return done;
}

uint8_t vlink_QP12_QP21_read_status(handle on, vlink_vars_t& vars) {
    on.play({note("XGXS QP12/QP21\n"), touch(rx_alarm)});
    vlink_lasi_rx_alarm_sync(on, tx_alarm, tx_alarm_control);
    const uint32_t before = on.read(lasi_status);
    on.trace("QP12/QP21 LASI status 0x%x--> 0x%x\n", before, on.read(lasi_status));

    const uint32_t signal = on.read(signal_detect), at_10g = on.read(status_of_10g),
                   at_1g = on.read_latched(status_of_1g);
    on.trace("QP12/QP21 rx_sd 0x%x pcs_status 0x%x 1Gbps link_status 0x%x\n", signal, at_10g, at_1g);
    const bool up = signal & at_10g & 1 || at_1g & has_1g_link;
    if (up) {
        vars.line_speed = at_1g & has_1g_link ? 1000 : 10000;
        vlink_ext_phy_fc_resolve(on, vars);
        vars.duplex = duplex_full;
    }
    read_fault(on, vars);
    return up;
}

result vlink_QP21_config_init(handle on, vlink_vars_t& vars) {
    on.play(qp21_boot);
    vlink_fw_ver_read_ca19(on);
    vlink_sfp_module_detect(on);
    if (on.phy.req_line_speed == 1000) {
        on.play(forced_1g);
        on.play({write(lasi_control, 5), write(rx_alarm_control, 0x0400)});
    } else if (negotiates_1g_only(on)) {
        on.trace("Setting 1G clause37\n");
        vlink_ext_phy_an_advertise(on, vars);
        on.play(qp21_clause37);
    } else {
        on.write(lasi_control, 1);
    }
    set_preemphasis(on, pma(0xCA01));
    return done;
}

uint8_t vlink_QP21_read_status(handle on, vlink_vars_t& vars) {
    if (!vlink_QP12_QP21_read_status(on, vars)) return 0;
    if (!(on.read(identifier) & transmitter_off)) return 1;

    on.trace("Tx is disabled\n");
    vars.line_speed = 0;
    return 0;
}

void vlink_QP21_link_reset(handle on) {
    on.trace("vlink_QP21_link_reset port %d\n", on.params.port);
    on.write(processor_control, 1);
}

void vlink_QP21_config_loopback(handle on) {
    on.play({note("PMA/PMD ext_phy_loopback: QP21\n"), write(pma_control, 1)});
}

result vlink_QP22_config_init(handle on, vlink_vars_t&) {
    on.play({await_reset, note("Initializing CVNQP22\n")});
    vlink_QP22_phy_specific_func(on, action_init);
    on.clear(identifier, watched_inputs(on));
    vlink_QP22_pmd_tx_set(on, false);
    if (!on.has(drives_leds)) on.write(qp22_pins, qp22_power_on);
    on.play({touch(message_out), touch(rx_alarm)});
    vlink_QP22_speed_set(on);
    set_preemphasis(on, pma(0xCA02));
    if (keeps_transmitter_powered(on)) on.play({change(pma(0xC8E4), 0x10, 0x1000), clear(identifier, transmitter_off)});
    return done;
}

uint8_t vlink_QP22_read_status(handle on, vlink_vars_t& vars) {
    if (on.read(lasi_control) == 0) return 0; // the PHY has been reset

    const uint32_t alarm = on.read(rx_alarm);
    vars.line_speed = 0;
    on.trace("QP22 RX_ALARM_STATUS  0x%x\n", alarm);
    vlink_lasi_rx_alarm_sync(on, tx_alarm, tx_alarm_control);
    on.trace("QP22 LASI status 0x%x\n", on.read(lasi_status));
    on.read(message_out);

    if (alarm & module_alarm) {
        vlink_QP22_module_event(on);
        on.write(rx_alarm_control, module_alarm | link_alarm);
    } else if (has_power_fault(on)) {
        on.play(qp22_cut_power);
        return 0;
    }
    if (!on.has(module_rejected)) return read_qp22_link(on, vars);
    on.trace("Tx is disabled\n");
    return 0;
}

void vlink_QP22_link_reset(handle on) {
    vlink_QP22_pmd_tx_set(on, true);
    on.write(lasi_control, 0);
}

void vlink_QP22_hw_reset(handle on) { on.play({gpio(reset_pin, false)}); }

void vlink_QP22_set_link_led(handle on, uint8_t mode) {
    if (!on.has(drives_leds)) return;
    on.play({change(pcs_options, 0x70, for_led_mode(mode, {0, 0, 0x60, 0})),
             change(qp22_pins, 0x1F, for_led_mode(mode, {3, 2, 0x11, 3}))});
}

void vlink_QP22_phy_specific_func(handle on, uint32_t action) {
    if (action == 1 || action == 2) return;
    if (action != action_init) return on.trace("Function 0x%x not supported by QP22\n", action);
    on.play({write(rx_alarm_control, module_alarm | link_alarm), write(tx_alarm_control, 0), write(lasi_control, 6),
             on.has(drives_leds) ? set(pcs_options, 0x1060) : change(pcs_options, 0x70, 0x1000)});
}
