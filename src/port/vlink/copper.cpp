// The PHYs for twisted-pair cables: the SFX7101 and the QP4xx family for 10GBASE-T, and the QG51SE for 1G.
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"
#include "port/vlink/versions.h"

using namespace vlink;

namespace {

// Registers of the QG51SE. Several registers share the address `shadow`. A write to this address selects one of them
// for the next read. If bit 15 of the written value is set, the write changes the selected register.
constexpr reg mii_control = mii(0), mii_status = mii(1), mii_expansion = mii(6);
constexpr reg mii_offer = mii(4), mii_partner = mii(5), mii_1g_offer = mii(9), mii_1g_partner = mii(10);
constexpr reg auxiliary = mii(0x18), link_summary = mii(0x19), interrupts = mii(0x1A), interrupt_mask = mii(0x1B);
constexpr reg shadow = mii(0x1C);
constexpr uint32_t shadow_write = 0x8000;

constexpr uint32_t crossover_when_forced = 0x8207, offers_10_and_100 = 0x1E0;
constexpr uint32_t half_10m = 0x20, half_100m = 0x80, half_1g = 0x100; // of an offer; full duplex is the next bit

// clang-format off
constexpr step qp4xx_leds[] = {
    change(pma(0xA83B), 0x016D, 0x92),
    write(pma(0xA82C), 0x0080), write(pma(0xA82F), 0x0018), write(pma(0xA832), 0x0006),
    write(pma(0xA834), 0x0000), write(pma(0xA82B), 0x002F), write(an(0xFFFB), 0xFFFD),
};
constexpr step sfx7101_setup[] = {
    note("Setting the SFX7101 LASI indication\n"),         gpio(power_pin, true), await_reset, write(lasi_control, 1),
    note("Setting the SFX7101 LED to blink on traffic\n"), write(pma(0xC007), 8),
};
constexpr step qg51se_loopback[] = {
    note("2PMA/PMD ext_phy_loopback: QG51se\n"),
    write(mii_1g_offer, 0x1800), change(mii_control, control::mode, control::speed_1000 | control::full_duplex),
    write(auxiliary, 7),         set(auxiliary, 0x8400),
};

// Speed and duplex, by bits 8 to 10 of the QG51SE's register link_summary.
constexpr struct { uint16_t mbps, duplex; } qg51se_modes[8] = {
    {}, {10, duplex_half}, {10, duplex_full}, {100, duplex_half}, {}, {100, duplex_full}, {1000, duplex_half},
    {1000, duplex_full},
};
// clang-format on

// Prepares the speeds that a copper PHY offers, or the one speed that it is forced to. The members hold the new values
// of two registers: the control register, and the autonegotiation page with the offer of 10M and 100M.
struct copper_offer {
    handle on;
    uint32_t control_word, page;

    copper_offer(handle phy, reg page_at, reg control_at) : on(phy) {
        page = on.read(page_at) & ~offers_10_and_100;
        control_word = (on.read(control_at) & ~(control::mode | control::restart)) |
                       when(on.is_full_duplex(), control::full_duplex);
    }

    // Switches autonegotiation on, and returns the bits that offer this speed to the link partner. HALF_DUPLEX is the
    // speed's bit for half duplex.
    uint32_t negotiate(uint32_t half_duplex, const char* speed) {
        control_word |= control::negotiate;
        on.trace("Advertising %s\n", speed);
        return half_duplex | when(on.is_full_duplex(), half_duplex << 1);
    }
    void add_1g(reg at) {
        const uint32_t before = on.read(at);
        on.write(at, on.wants(1000, can_1g) ? before | negotiate(half_1g, "1G") : before & ~(half_1g | half_1g << 1));
    }
    void add_100m() {
        if (on.is_automatic() && on.can(can_100m)) page |= negotiate(half_100m, "100M");
    }
    void add_10m() {
        if (on.is_automatic() && on.can(can_10m)) page |= negotiate(half_10m, "10M");
    }
    bool force(uint32_t mbps, reg crossover) {
        if (on.phy.req_line_speed != mbps) return false;
        control_word |= sgmii_speed_bits(mbps);
        on.write(crossover, crossover_when_forced);
        on.trace("Setting %dM force\n", mbps);
        return true;
    }
};

void vlink_QP4xx_misc_init(handle on) {
    on.play(qp4xx_leds);
    on.set(pma(is_qp433_kind(on.phy) ? 0xA8EC : 0xA8E3), 0x80);
}

void set_qg51se_pin(handle on, bool level) { vlink_pin_set(on, on.read(shared::port_pins) >> 8 & 0xFF, level); }

// Whether the firmware has a place for the port's EEE state in its second shared memory. The first word of that memory
// is its size, which shows whether the place exists.
bool firmware_knows_eee(handle on) { return on.has(has_eee) && on.grc(on.params.shmem2_base) > on.of_port(304); }

void negotiate_eee(handle on, vlink_vars_t& vars) {
    constexpr uint32_t low_power_events = 0xA888;
    on.play({write(mii(0x17), 0x0D40), clear(mii(0x15), 1)});
    if (vlink_eee_timer_set(on, vars, eee::at_1g) != done) {
        on.trace("Failed to configure EEE timers\n");
        return vlink_eee_disable(on, vars);
    }
    const uint32_t mode = on.params.eee_mode;
    if (!(mode & eee::enabled) || !on.is_full_duplex() || (mode & eee::advertise && vlink_eee_timer_get(on) == 0)) {
        on.trace("Don't Advertise 1GBase-T EEE\n");
        return vlink_eee_disable(on, vars);
    }
    on.set_grc(on.of_port(low_power_events), 0xFC20);
    on.play({note("Advertise 1GBase-T EEE\n"), write(eee::offer, 4)});
    vars.eee_status = (vars.eee_status & ~eee::offered) | eee::at_1g << eee::offered_at;
}

void set_up_eee(handle on, vlink_vars_t& vars) {
    if (firmware_knows_eee(on)) return negotiate_eee(on, vars);

    vars.eee_status &= ~(eee::timer | eee::at_1g << eee::mode_at);
    if (!on.has(has_eee)) return;
    on.trace(on.has(automatic_eee) ? "Enabling Auto-Tamsel\n" : "Don't Adv. EEE\n");
    on.write(eee::offer, when(on.has(automatic_eee), 6));
}

void report_qg51se_partner(handle on, vlink_vars_t& vars) {
    report(vars, on.read(mii_partner),
           {{0x020, status::partner_10m_half},
            {0x040, status::partner_10m},
            {0x080, status::partner_100m_half},
            {0x100, status::partner_100m},
            {0x200, status::partner_100t4}});
    report(vars, on.read(mii_1g_partner), {{0x400, status::partner_1g_half}, {0x800, status::partner_1g}});
}

}

result vlink_SFX7101_config_init(handle on, vlink_vars_t& vars) {
    on.play(sfx7101_setup);
    vlink_ext_phy_an_advertise(on, vars);
    on.set(an_control, control::restart);
    store_version_in(on, pma(0xC026), pma(0xC027));
    return done;
}

uint8_t vlink_SFX7101_read_status(handle on, vlink_vars_t& vars) {
    const uint32_t alarms = on.read(lasi_status);
    on.trace("10G-base-T LASI status 0x%x->0x%x\n", alarms, on.read(lasi_status));
    const uint32_t before = on.read(pma_status), now = on.read(pma_status);
    on.trace("10G-base-T PMA status 0x%x->0x%x\n", before, now);
    if (!(now & has_link)) return 0;

    vars.line_speed = 10000;
    vars.duplex = duplex_full;
    const uint32_t negotiated = on.read(an(0x21));
    on.trace("SFX7101 AN status 0x%x->Master=%x\n", negotiated, negotiated & 0x4000);
    vlink_ext_phy_an_status(on, vars);
    vlink_ext_phy_fc_resolve(on, vars);
    report(vars, negotiated, {{0x800, status::partner_10g}});
    return 1;
}

void vlink_SFX7101_config_loopback(handle on) { on.write(phy_xs(0xC00A), 0x0100); }

void vlink_SFX7101_hw_reset(handle on) { on.play({gpio(power_pin, false), gpio(reset_pin, false)}); }

void vlink_SFX7101_set_link_led(handle on, uint8_t mode) { on.write(pma(0xC009), for_led_mode(mode, {2, 1, 0, 2})); }

void vlink_QP4xx_phy_specific_func(handle on, uint32_t action) {
    constexpr uint32_t latch_interrupt = 0x16210;
    if (action != action_init) return;
    if (!is_qp433_kind(on.phy)) vlink_QP4xx_fw_ver_read(on);
    vlink_grc_bits_set(on.device(), on.of_port(latch_interrupt), 1);
    vlink_QP4xx_misc_init(on);
}

result vlink_QP4xx_copper_an_set(handle on, vlink_vars_t& vars) {
    constexpr reg crossover = an(0xFFF8), offer_of_10g = an(0x20);
    const bool supports_10m = on.phy.supported & 0x3, supports_100m = on.phy.supported & 0xC;
    vlink_QP4xx_phy_specific_func(on, action_init);
    on.write(pma_control, 0);
    vlink_ext_phy_an_advertise(on, vars);

    copper_offer offer(on, cl37_offer, cl37_control);
    offer.add_1g(an(0xFFE9));
    offer.add_100m();
    if (supports_10m) offer.add_10m();
    if (supports_100m && offer.force(100, crossover)) offer.page |= half_100m | half_100m << 1;
    if (supports_10m) offer.force(10, crossover);
    on.write(cl37_offer, offer.page);
    if (!is_qp433_kind(on.phy) || !(offer.control_word & control::autoneg)) on.write(cl37_control, offer.control_word);

    if (on.wants(10000, can_10g)) {
        on.play({note("Advertising 10G\n"), set(offer_of_10g, 0x1000), write(an_control, 0x3200)});
    } else {
        on.write(offer_of_10g, 1);
    }
    return done;
}

result vlink_QP4xx_t700_config_init(handle on, vlink_vars_t& vars) {
    on.play({gpio(power_pin, true), await_reset, write(pma_control, control::reset)});
    return vlink_QP4xx_copper_an_set(on, vars);
}

void vlink_QP4xx_t700_link_reset(handle on) { on.play({write(an_control, 0), write(pma_control, 1)}); }

void vlink_QP4xx_t700_hw_reset(handle on) { on.play({gpio(reset_pin, false)}); }

void vlink_QP4xx_link_reset(handle on) {
    constexpr step by_pin = gpio(3, false), isolate = set(vendor(0x401A), 0x8000);
    on.play({on.phy.type == EXT_PHY_TYPE_CVNQP423 ? by_pin : isolate});
}

// Resets the PHY by its registers, because no pin is connected to its reset.
void vlink_QP433_hw_reset(handle on) {
    on.play({write(cl37_control, control::speed_1000), write(an(0xFFF0), 0x0008), wait_us(10)});
    on.trace("QP433 hw reset on pin values 0x%x\n", 0);
}

result vlink_QG51SE_config_init(handle on, vlink_vars_t& vars) {
    on.play({note("QG51SE cfg init\n"), wait_ms(1)});
    set_qg51se_pin(on, true);
    on.play({wait_ms(50), write(mii_control, control::reset), await_reset, wait_ms(50)});
    vlink_QG51SE_phy_specific_func(on, action_init);
    on.play({write(shadow, 0x7800), set(shadow, shadow_write | 0x100)});
    vars.ieee_fc = vlink_ieee_fc_get(on);

    copper_offer offer(on, mii_offer, mii_control);
    offer.add_1g(mii_1g_offer);
    on.read(mii_1g_offer);
    offer.add_100m();
    offer.add_10m();
    offer.force(100, auxiliary);
    offer.force(10, auxiliary);
    set_up_eee(on, vars);
    on.play({write(mii_offer, (offer.page & ~pause_bits) | pause_offer(vars.ieee_fc)),
             write(mii_control, offer.control_word)});
    return done;
}

uint8_t vlink_QG51SE_read_status(handle on, vlink_vars_t& vars) {
    const uint32_t summary = on.read(link_summary);
    on.trace("QG51SE read_status: 0x%x\n", summary);
    on.read(interrupts);
    if (!(summary & has_link)) return 0;

    const auto [mbps, duplex] = qg51se_modes[summary >> 8 & 7];
    vars.line_speed = mbps;
    if (mbps != 0) vars.duplex = duplex;
    on.trace("Link is up in %dMbps, is_duplex_full= %d\n", vars.line_speed, vars.duplex == duplex_full);
    report(vars, on.read(mii_status), {{0x20, status::an_complete}});
    report(vars, ~on.read(mii_expansion), {{1, status::parallel_detection}});
    on.trace("CVNQG51SE: link speed is %d\n", vars.line_speed);
    vlink_ext_phy_fc_resolve(on, vars);
    if (vars.link_status & status::an_complete) report_qg51se_partner(on, vars);
    if (firmware_knows_eee(on)) vlink_eee_lp_apply(on, vars);
    return 1;
}

void vlink_QG51SE_link_reset(handle on) {
    on.write(mii_control, control::power_down);
    set_qg51se_pin(on, false);
}

void vlink_QG51SE_config_loopback(handle on) {
    constexpr uint32_t egress_enable = 0x10058, longest_frame = 0x160014;
    on.play(qg51se_loopback);
    on.set_grc(on.of_port(egress_enable), 1);
    on.set_grc(on.of_port(longest_frame, 0x400), 10000);
}

void vlink_QG51SE_set_link_led(handle on, uint8_t mode) {
    on.trace("QG51x set link led (mode=%x)\n", mode);
    on.play({write(shadow, 0x3400), change(shadow, 0xFF, shadow_write | for_led_mode(mode, {0xEE, 0xFF, 0x01, 0xEE}))});
}

void vlink_QG51SE_phy_specific_func(handle on, uint32_t action) {
    if (action != action_init) return;
    on.play({write(shadow, 0x3800), change(shadow, 0x90, shadow_write | 0x60), write(interrupt_mask, 0xFFFD)});
}
