/*
 * Starts, stops and reads back the autonegotiation of a qsce port. A table links each mode to its
 * control bits, timers and next-page settings; qsce_pcs_an_set writes a row to the registers, and
 * qsce_pcs_an_get finds the mode again by comparing the control register with the same rows.
 * Around this, qsce_phy_autoneg_set holds the lanes in reset, changes the firmware's configuration
 * words, releases the lanes and only then starts negotiation on the first lane. Requests for four
 * lanes also hold the core, except in the fast PLL mode, which changes the PLL in its own
 * sequence.
 */
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

// clang-format off
constexpr bits an_control   = pcs(0xC180, 13, 0), an_lanes     = pcs(0xC180, 13, 12);
constexpr bits restarts     = pcs(0xC180, 1, 0),  cl37_restart = pcs(0xC180, 1);
constexpr bits an_option    = pcs(0xC188, 1),     an_option2   = pcs(0xC188, 0);
constexpr bits cl37_timer   = pcs(0x9252),        cl73_timer   = pcs(0x9254);
constexpr bits cl37_next    = pcs(0xC181, 8),     cl37_code    = pcs(0xC182, 11, 3);
constexpr bits cl73_next    = pcs(0xC186, 10);
// clang-format on

// Flags of qsce_an_control_t, and their bits in the control register. If several are set, only the first one of this
// list is read back.
constexpr struct {
    uint32_t flag;
    uint16_t mark;
} variants[] = {{qsce_an_control_t::control_bit2, 0x04},
                {qsce_an_control_t::control_bit3, 0x08},
                {qsce_an_control_t::cl37_sgmii, 0x10},
                {qsce_an_control_t::control_bit5, 0x20}};

// The order of the rows matters, since the first match wins. A register value of 0x0D0 contains
// the marks 0x090, 0x080 and 0x040, so the row with the most marks must come before the others.
struct an_kind {
    uint32_t mode;
    // Bits of the control register. The kind of autonegotiation that is running is the first row whose MARKS are all
    // set in the register. ALSO has the other bits that must be set to start this kind.
    uint16_t marks, also;
    // Values left out of a row are still written, as 0, which removes the settings of a kind that
    // ran before.
    uint16_t cl37_timer = 0, cl73_timer = 0;
    bool cl37_next = false, cl73_next = false;
    uint16_t cl73_code = 0;
};

// clang-format off
constexpr an_kind kinds[] = {
  // mode                       marks  also   timers          next pages, code
    {PHYHUB_AN_CL37_NEXT_PAGES, 0x800, 0x042, 0x055D, 0,      true},
    {PHYHUB_AN_CL73_NEXT_PAGES, 0x400, 0x101, 0,      0x1A10, false, true, 3},
    {PHYHUB_AN_VENDOR,          0x200, 0x101, 0,      0xFFF0, false, true},
    {PHYHUB_AN_CL73,            0x100, 0x001},
    {PHYHUB_AN_CL37_SGMII,      0x090, 0x042},
    {PHYHUB_AN_SGMII,           0x080, 0x042},
    {PHYHUB_AN_CL37,            0x040, 0x002},
};
// clang-format on

const an_kind& kind_of(uint32_t mode) {
    // The fast PLL mode has no row of its own, so it reads back as PHYHUB_AN_CL37_NEXT_PAGES. An
    // unknown mode is handled as clause 73.
    if (mode == PHYHUB_AN_CL37_FAST_PLL) return kind_of(PHYHUB_AN_CL37_NEXT_PAGES);
    const an_kind* const found = std::ranges::find(kinds, mode, &an_kind::mode);
    return found == std::end(kinds) ? kind_of(PHYHUB_AN_CL73) : *found;
}

uint32_t control_word(const qsce_an_control_t& control, const an_kind& kind) {
    // With lanes_code 1, clause 73 gives 0x1000 | 0x100 | 0x001 = 0x1101. When switching off, the
    // bits of the kind are left out.
    uint32_t word = control.lanes_code << an_lanes.low;
    if (control.enable) word |= kind.marks | kind.also;
    for (const auto [flag, mark] : variants) word |= control.flags & flag ? mark : 0U;
    return word;
}

uint32_t flags_of(const lanes& on, uint32_t word) {
    for (const auto [flag, mark] : variants) {
        if (word & mark) return flag;
    }
    // The lane mode is looked up only if no variant bit is set. PHYHUB_AN_CL37_SGMII has 0x10
    // among its marks, so it reads back as cl37_sgmii.
    return on.get(qsce_reg::lane_mode) ? qsce_an_control_t::lane_mode : 0;
}

qsce_an_control_t pcs_control(const lanes& on, const phyhub_autoneg_control_t& control) {
    return {.mode = control.mode,
            .lanes_code = an_lanes_code(on, control.lanes),
            .enable = control.enable != 0,
            .option = (control.flags & PHYHUB_AN_OPTION) != 0,
            .option2 = (control.flags & PHYHUB_AN_OPTION2) != 0,
            .flags = control.flags & QSCE_AN_LANE_MODE ? qsce_an_control_t::lane_mode : 0};
}

// A port negotiates only on its first lane, so its pair of lanes is separated during that time.
void qsce_pcs_port_mode_set(const phy& port, const phyhub_autoneg_control_t& control) {
    const lanes& on = port.on;
    const placement place = port.place();
    // With fewer than four lanes, switching autonegotiation off leaves the port mode as it is.
    if (control.lanes >= 4) {
        on.set(reg::port_mode, 0);
    } else if (control.enable) {
        port_mode_set(on, {place.first, 1});
    }
    on.set(reg::single_port, control.enable && control.lanes == 4);
    // Follows the PLL code as it is now, so a change of the PLL must come first.
    on.set(qsce_reg::pll_is_66, on.get(port.pmd.pll_code) == qsce_pll_66);
}

void fast_pll_start(const phy& port) {
    constexpr uint32_t settle_us = 500;
    const lanes on = port.first_lane().on;
    // If the PLL already has this code, the core is not stopped and both waits are avoided.
    if (on.get(port.pmd.pll_code) == qsce_pll_70) return;

    on.set(port.pmd.core_released, 0);
    on.wait(settle_us);
    // The list is written in order: the release comes last, when the new code and the sign of its
    // change are in place.
    on.set({{port.pmd.pll_code, qsce_pll_70}, {port.core.layout.pll_changed, 1}, {port.pmd.core_released, 1}});
    on.wait(settle_us);
    pulse(port.on, reg::speed_runs);
}

// Keeps the rest of the lane's word. A lane either negotiates or has a forced speed, so the two
// fields are always opposites.
uc_lane_config lane_word(const phy& port, const phyhub_autoneg_control_t& control) {
    uc_lane_config lane = phy_firmware_lane_config_get(port);
    lane.an_from_pcs = lane.an_enabled = control.enable != 0;
    lane.forced_speed = !control.enable;
    if (control.flags & QSCE_AN_KEEP_MEDIA) return lane;

    // Just these two modes imply a medium; for the others the present one stays.
    if (control.mode == PHYHUB_AN_CL37) lane.media = media_optical;
    if (control.mode == PHYHUB_AN_SGMII) lane.media = media_backplane;
    return lane;
}

// Prepares the lanes for negotiation without starting it, because another core does that. The lane
// word is changed while the lanes are in reset.
void follow_gang(const phy& port) {
    port.first_lane().on.set(qsce_reg::gang_width, 0);
    port.on.set({{reg::speed_runs, 0}, {port.pmd.lane_released, 0}});
    uc_lane_config lane = phy_firmware_lane_config_get(port);
    lane.an_from_pcs = lane.an_enabled = 1;
    lane_config_write(port, lane);
    port.on.set(port.pmd.lane_released, 1);
}

}

void qsce_pcs_an_set(const phy& first, const qsce_an_control_t& control) {
    constexpr uint16_t enables_and_restarts = 0x143;
    const lanes& on = first.on;
    const an_kind& kind = kind_of(control.mode);

    // A forced speed must not run while negotiation starts.
    if (control.enable) on.set(reg::speed_runs, 0);
    on.set({{cl37_timer, kind.cl37_timer}, {cl73_timer, kind.cl73_timer}, {cl37_code, kind.cl37_next}});
    // The flag lane_mode has the value 0x1, so the masked flag fits the one-bit field without a
    // shift.
    on.set_together({{qsce_reg::lane_mode, control.flags & qsce_an_control_t::lane_mode}, {cl37_next, kind.cl37_next}});
    on.set({{cl73_next, kind.cl73_next}, {qsce_reg::cl73_code, kind.cl73_code}});
    on.set_together({{an_option, control.option}, {an_option2, control.option2}});
    // Bits 0, 1, 6 and 8 go to 0 first, so that the next write raises them anew even if the same
    // kind was already running.
    on.modify(an_control, enables_and_restarts, 0);
    on.set(an_control, control_word(control, kind));
    // The restart bits are needed only for a moment. The marks stay set, and the getter recognises
    // the kind by them.
    if (control.enable) return on.set(restarts, 0);
    speed_restart_if_running(first);
}

qsce_an_control_t qsce_pcs_an_get(const lanes& on) {
    const uint32_t word = on.get(an_control);
    // For 0x1100 the first three rows fail and 0x100 matches, so the mode is clause 73 and
    // lanes_code is 1.
    const an_kind* const kind =
        std::ranges::find_if(kinds, [=](const an_kind& row) { return (word & row.marks) == row.marks; });
    const bool runs = kind != std::end(kinds);
    return {.mode = runs ? kind->mode : 0,
            .lanes_code = word >> an_lanes.low,
            .enable = runs,
            .option = on.get(an_option) != 0,
            .option2 = on.get(an_option2) != 0,
            .flags = flags_of(on, word)};
}

void qsce_phy_autoneg_set(const phy& port, const phyhub_autoneg_control_t& control) {
    // The follower flag matters only when switching on. Switching off takes the usual path below.
    if (control.flags & QSCE_AN_FOLLOWER && control.enable) return follow_gang(port);

    const qsce_an_control_t wanted = pcs_control(port.on, control);
    const phy first = port.first_lane();
    const bool fast_pll = control.mode == PHYHUB_AN_CL37_FAST_PLL, whole_core = control.lanes == 4 && !fast_pll;

    // The core word may be written only with the datapath in reset, so the core is held here until
    // both firmware words are written.
    if (whole_core) first.on.set(port.pmd.core_released, 0);
    port.on.set({{reg::speed_runs, 0}, {port.pmd.lane_released, 0}});
    if (fast_pll) fast_pll_start(port);
    if (whole_core) {
        // The present word is read first, so that only core_cfg_from_pcs changes.
        uc_core_config core = phy_firmware_core_config_get(port);
        core.core_cfg_from_pcs = wanted.enable;
        uc_core_config_set(port.pmd, first.on, core);
    }
    lane_config_write(port, lane_word(port, control));
    if (whole_core) first.on.set(port.pmd.core_released, 1);
    port.on.set(port.pmd.lane_released, 1);

    pulse(first.on, reg::speed_runs);
    if (!fast_pll) qsce_pcs_port_mode_set(port, control);
    // The start comes last, when the lanes are released and the port mode is set.
    qsce_pcs_an_set(first, wanted);
}

phyhub_autoneg_state_t qsce_phy_autoneg_get(const phy& port) {
    const lanes on = port.first_lane().on;
    const qsce_an_control_t running = qsce_pcs_an_get(on);

    phyhub_autoneg_control_t control = {.mode = running.mode, .enable = running.enable};
    if (running.option) control.flags |= PHYHUB_AN_OPTION;
    if (running.option2) control.flags |= PHYHUB_AN_OPTION2;
    if (running.flags & qsce_an_control_t::lane_mode) control.flags |= QSCE_AN_LANE_MODE;
    // A done bit counts only while autonegotiation runs, so a leftover value is not reported.
    return {control, running.enable && on.get(port.core.layout.an_done)};
}

void qsce_phy_status_clear(const phy& port, uint32_t type) {
    // Other types are ignored. The bit goes to 1 and back to 0, so that the next clear can raise
    // it again.
    if (type == PHYHUB_CLEAR_AN) port.first_lane().on.set({{cl37_restart, 1}, {cl37_restart, 0}});
}

// Leaves out 0x9252 and 0x9254, because qsce_pcs_an_set writes these two for each kind. The rest
// do not depend on the kind and are set once, in pass 2 of the core's start.
void qsce_pcs_an_timers_init(const lanes& on) {
    // clang-format off
    on.set({{pcs(0x9250), 666},   {pcs(0x9251), 666},   {pcs(0x9253), 4333}, {pcs(0x9255), 5332}, {pcs(0x9256), 666},
            {pcs(0x9257), 33666}, {pcs(0x9258), 33666}, {pcs(0x9259), 2666}, {pcs(0x925A), 666},  {pcs(0x925B), 2666},
            {pcs(0x925C), 666},   {pcs(0x925D), 15199}, {pcs(0x925E), 107}});
    // clang-format on
}

}
