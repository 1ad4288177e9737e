#include "port/vlink/loomcore.h"
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"

using namespace vlink;
using namespace vlink::loomcore;

namespace {

constexpr reg fiber_control = pcs(serdes_reg::fiber_control), detect_control = pcs(0x8301), fifo_control = pcs(0x8302);
constexpr reg forced_speed = pcs(serdes_reg::forced_speed), speed_extension = pcs(0x833C), rx66_control = pcs(0x83C0);
constexpr reg offer_beyond_1g = pcs(serdes_reg::offer_beyond_1g), tx_taps = pcs(0x82E2), receiver_control = pcs(0x821E);
constexpr uint32_t rx66_clock_compensation = 0x6000;

// clang-format off
constexpr step lane_defaults[] = {
    set(rx66_control, rx66_clock_compensation),
    write(an_control, 0),           write(pcs(0x8400), 0x014A),   write(pcs(0x8402), 0x0800),
    write(speed_extension, 0x8008), write(fiber_control, 0x0195), write(detect_control, 0x0007),
    write(fifo_control, 0x0002),    write(forced_speed, 0x6000),  write(tx_taps, 0),
    write(pcs_control, control::speed_10g),
    write(mii_control, control::speed_1000 | control::full_duplex),
};
constexpr step vlink_loomcore_lpi_passthrough[] = {
    note("Configure LQ for LPI pass through\n"), write(pcs(0x8390), 0x007C), set(pcs(0x833E), 0xC000),
};
constexpr step before_10g[] = {
    set(receiver_control, 0x8000), set(fifo_control, 1),       write(an_control, 0),
    clear(pcs(0x8400), 0x05),      set(pcs(0x8402), 0x80),     clear(speed_extension, 0x80),
    clear(fiber_control, 0x11),    change(detect_control, 1, 6),
};
constexpr step after_10g[] = {
    write(pcs_control, 0x0100), clear(fifo_control, 1), clear(receiver_control, 0x8000),
};
constexpr step kr_negotiated[] = {
    note("Enable Auto Negotiation for KR\n"),
    write(detect_control, 0x0007), write(pma_type, 0),   write(rx66_control, 0x7415),
    write(pcs(0x8309), 0x6190),    write(an_control, 0), write(training_control, with_training),
    write(tx_taps, 0),             change(pcs(0x82E3), 0xFF00, 0x3800),
};
constexpr step kr_forced[] = {
    write(detect_control, 0x0007),          write(pcs(0x82E3), 0x3F00), write(an_offer, 0),
    write(an_control, 0),                   write(offer_beyond_1g, 1),  write(pcs(0x8349), 0x000A),
    write(training_control, with_training), whole_core,
};
constexpr step kr_forced_lane[] = {
    select_lane,
    write(pma_control, control::speed_10g), write(pma_type, type_10g_kr),
    write(pcs(0x8309), 0x0030),             write(pcs(0x83B0), 9),        set(rx66_control, 0x00F9),
    write(pcs_control, control::loopback),  write(pcs_control, 0),
};
constexpr step dxgxs[] = {
    write(pcs(0x80B9), 0x0090),  write(pcs(0x80D9), 0x0090),
    write(pcs(0x83C2), 0xE070),  write(pcs(0x83C3), 0xC0D0),     write(pcs(0x83C4), 0xA0B0), write(pcs(0x83C5), 0x8090),
    write(pcs(0x83C6), 0xF0F0),  write(pcs(0x83C7), 0xF0F0),     write(pcs(0x83C8), 0xF0F0), write(pcs(0x83C9), 0xF0F0),
    write(forced_speed, 0x6008), write(speed_extension, 0x8088), write(tx_taps, 0xCAD0),
};
// clang-format on

reg tx_driver(uint32_t lane) { return pcs(serdes_reg::tx_driver(lane)); }

struct transmitter {
    uint32_t speed, taps, driver;
};

transmitter transmitter_for(handle on, ten_gigabit mode) {
    if (mode == ten_gigabit::xfi) return {5, 0x2370, 0x0230};
    const uint32_t word = on.read(shared::sfi_driver), taps = word & 0xFFFF, current = word >> 16 & 0xF;
    return {9, taps ? taps : 0x3EB2, 0x3060 | (current ? current : 2) << 8};
}

bool force_sgmii_speed(handle on) {
    const uint32_t speed = sgmii_speed_bits(on.phy.req_line_speed);
    if (speed == no_sgmii_speed) {
        on.trace("Speed not supported: 0x%x\n", on.phy.req_line_speed);
        return false;
    }
    on.change(mii_control, control::mode, speed | when(on.is_full_duplex(), control::full_duplex));
    on.trace("set SGMII force speed %d\n", on.phy.req_line_speed);
    on.trace("  (readback) %x\n", on.read(mii_control));
    return true;
}

}

void vlink_loomcore_lane_hold(handle on, bool held) {
    constexpr uint32_t both_ways = 0xC000;
    on.play({change(lane_reset, both_ways, when(held, both_ways)), touch(lane_reset)});
}

void vlink_loomcore_lane_init(handle on) {
    on.play(lane_defaults);
    on.write(tx_driver(vlink_lane_of_port(on)), 0x0990);
}

void vlink_loomcore_sgmii_set(handle on, gigabit mode) {
    constexpr uint32_t auto_detect = 0x10;
    on.clear(rx66_control, rx66_clock_compensation);
    on.play(vlink_loomcore_lpi_passthrough);
    if (mode == gigabit::negotiated_sgmii || on.is_automatic()) {
        on.play({set(mii_control, control::autoneg), note("set SGMII AUTONEG\n")});
    } else if (!force_sgmii_speed(on)) {
        return;
    }
    const uint32_t framing = mode == gigabit::fiber ? 1 : on.read(fiber_control) & 0xFF4A;
    on.play({write(fiber_control, framing), clear(detect_control, 4), set(detect_control, 4),
             write(fiber_control, framing | auto_detect)});
}

void vlink_loomcore_sfi_xfi_set(handle on, ten_gigabit mode) {
    const auto [speed, taps, driver] = transmitter_for(on, mode);
    on.play(before_10g);
    on.play({change(forced_speed, 0x1F, speed), write(tx_taps, taps | 0x8000),
             write(tx_driver(vlink_lane_of_port(on)), driver), set(fiber_control, 0x0D), set(speed_extension, 0x8080)});
    on.play(vlink_loomcore_lpi_passthrough);
    on.play(after_10g);
}

void vlink_loomcore_kr_an_set(handle on, vlink_vars_t& vars) {
    const uint32_t lane = vlink_lane_of_port(on);
    const step first_lane = write(lane_address, lane); // for a pair: its first lane only
    const bool at_1g = vars.line_speed == 0 ? on.can(can_1g) : vars.line_speed == 1000;
    const bool at_10g = vars.line_speed == 0 ? on.can(can_10g) : vars.line_speed == 10000;

    on.play(kr_negotiated);
    if (at_1g) on.play({set(detect_control, 1), note("Advertize 1G\n")});
    if (at_10g) on.play({whole_core, write(an(0x8131), 1), select_lane, note("Advertize 10G\n")});
    on.write(tx_driver(lane), 0x2690);
    if (on.has(two_lanes)) on.write(tx_driver(lane + 1), 0x2690);
    on.play({write(pcs(0x82E6), 0x03F0), write(pcs(0x82E8), 0x03F0),
             write(an_offer, when(at_1g, offers_1g) | when(at_10g, offers_10g)), write(an_last_word, 0xC000)});
    enable_kam_if_wanted(on, pcs(serdes_reg::next_pages));

    vlink_ext_phy_an_advertise(on, vars);
    vars.link_checks = link_checks;
    on.play({set(pcs(0x8349), 0x100), write(offer_beyond_1g, 0x001F)});
    if (on.wants(20000, can_20g))
        on.play({first_lane, set(pcs(0x80CA + 16 * lane), 0x800), write(pcs(0x8142), 7), select_lane});
    on.play({first_lane, write(an_control, control::negotiate), select_lane});
}

void vlink_loomcore_kr_force(handle on) {
    const uint32_t lane = vlink_lane_of_port(on);
    on.play(kr_forced);
    on.play({clear(lane_power, 0x11u << lane), set(lane_modes, 0x303u << 2 * lane)});
    on.play(kr_forced_lane);
}

void vlink_loomcore_dxgxs_set(handle on) {
    on.play(dxgxs);
    on.write(tx_driver(vlink_lane_of_port(on)), 0x2220);
}
