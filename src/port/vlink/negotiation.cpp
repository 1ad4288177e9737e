#include "port/vlink/negotiation.h"
#include <algorithm>

using namespace vlink;

namespace {

struct speed {
    uint32_t field;
    uint16_t mbps;
    uint32_t half, full; // in link_status
};
// clang-format off
constexpr speed speeds[] = {
    {0x0000,    10, 0x02, 0x04}, {0x0100,   100, 0x06, 0x0A}, {0x0200,  1000, 0x0C, 0x0E}, {0x0D00,  1000, 0x0C, 0x0E},
    {0x0300,  2500, 0x10, 0x12}, {0x0600, 10000, 0x14, 0x14}, {0x0700, 10000, 0x14, 0x14}, {0x0E00, 10000, 0x14, 0x14},
    {0x0F00, 10000, 0x14, 0x14}, {0x1B00, 10000, 0x14, 0x14}, {0x1F00, 10000, 0x14, 0x14},
};

struct line {
    capability speed;
    uint32_t up, down; // in link_by_speed
    uint16_t mbps;
    const char* name;
};
constexpr line lines[] = {
    {can_10g, 4, 0x8000, 10000, "10G"}, {can_2500m, 2, 0x4000, 2500, "2.5G"}, {can_1g, 1, 0x2000, 1000, "1G"},
};
// clang-format on

struct eee_speed {
    uint32_t abilities, bit, mbps;
    const char* name;
};
constexpr eee_speed eee_speeds[] = {
    {0x02, eee::at_100m, 100, "100M"}, {0x14, eee::at_1g, 1000, "1G"}, {0x68, eee::at_10g, 10000, "10G"}};
constexpr uint32_t eee_timers[] = {0, 0xA00, 0x100, 0x6000}; // indexed by the timer mode

uint32_t timer_of_mode(uint32_t mode) { return mode < std::size(eee_timers) ? eee_timers[mode] : 0; }

uint32_t mode_of_timer(uint32_t timer) {
    const uint32_t* const found = std::ranges::find(eee_timers, timer);
    return found != std::end(eee_timers) ? static_cast<uint32_t>(found - eee_timers) : 0;
}

uint32_t negotiated_pause(handle on) {
    constexpr reg lanes_negotiated = an(0x81D4);
    if (on.phy.type == EXT_PHY_TYPE_CVNQG51SE) return read_pause_code(on, mii(4), mii(5), pause_at);
    if (on.is_only_phy() && !has_all(on.read(lanes_negotiated), 0x1010u << vlink_lane_of_port(on)))
        return read_pause_code(on, cl37_offer, cl37_partner, cl37_pause_at);
    return read_pause_code(on, an_pause, an_partner_pause, pause_at);
}

void take_down(vlink_vars_t& vars) {
    vars.link_up = vars.phy_link_up = false;
    vars.link_status &= ~(status::up | status::speed);
}

}

uint32_t vlink::read_pause_code(handle on, reg local, reg partner, uint32_t first_bit) {
    const uint32_t offered = on.read(local) >> first_bit & 3;
    return offered << 2 | (on.read(partner) >> first_bit & 3);
}

void vlink::report(vlink_vars_t& vars, uint32_t value, std::initializer_list<meaning> meanings) {
    for (const meaning& bits : meanings) vars.link_status |= when(value & bits.any_of, bits.status);
}

void vlink::report_partner_speeds(handle on, vlink_vars_t& vars, reg cl73_page, reg beyond_1g) {
    if (!on.is_only_phy() || !(vars.link_status & status::an_complete)) return;
    report(vars, on.read(cl73_page), {{offers_1g, status::partner_1g}, {0xFFC0, status::partner_10g}});
    report(vars, on.read(beyond_1g), {{0x01, status::partner_2500m}, {0x18, status::partner_10g}});
}

uint16_t vlink::read_line_speed(handle on, uint32_t wanted) {
    const uint32_t links = on.read(link_by_speed);
    for (const line& at : lines) {
        if (!(wanted & at.speed) || (links & (at.up | at.down)) != at.up) continue;
        on.trace("port %x: External link up in %s\n", on.params.port, at.name);
        return at.mbps;
    }
    on.trace("port %x: External link is down\n", on.params.port);
    return 0;
}

void vlink::trace_link(handle on, const vlink_vars_t& vars) {
    on.trace("duplex %x  flow_ctrl 0x%x link_status 0x%x\n", vars.duplex, vars.flow_ctrl, vars.link_status);
}

void vlink::enable_kam_if_wanted(handle on, reg next_pages) {
    constexpr uint32_t wanted = 1 << 20;
    if (on.read(shared::net_interface) & wanted) on.play({set(next_pages, 1), note("Enable CL37 KAM on KR\n")});
}

bool vlink::take_fixed_flow(handle on, vlink_vars_t& vars) {
    const bool requested = on.phy.req_flow_ctrl != flow_auto;
    const bool negotiated = !requested && on.is_automatic();
    vars.flow_ctrl = negotiated ? uint16_t{flow_none} : requested ? on.phy.req_flow_ctrl : on.params.forced_flow_ctrl;
    return !negotiated;
}

uint16_t vlink_ieee_fc_get(handle on) {
    constexpr uint16_t no_pause = 0x20, asymmetric = 0x120, both = 0x1A0;
    const bool requested = on.phy.req_flow_ctrl != flow_auto;
    uint16_t offer = no_pause;
    switch (requested ? on.phy.req_flow_ctrl : on.params.forced_flow_ctrl) {
    case flow_tx: offer = asymmetric; break;
    case flow_rx: offer = requested ? both : asymmetric; break;
    case flow_both: offer = both; break;
    }
    on.trace("ieee_fc = 0x%x\n", offer);
    return offer;
}

void vlink_ext_phy_an_advertise(handle on, vlink_vars_t& vars) {
    vars.ieee_fc = vlink_ieee_fc_get(on);
    const uint32_t page = (on.read(an_pause) & ~pause_bits) | pause_offer(vars.ieee_fc);
    on.trace("Ext phy AN advertize 0x%x\n", page);
    on.write(an_pause, page);
}

// Follows the table in IEEE 802.3, annex 28B. The four bits of CODE are, from the highest to the lowest: our asymmetric
// pause bit, our symmetric pause bit, the partner's asymmetric pause bit, and the partner's symmetric pause bit.
void vlink_pause_result_apply(vlink_vars_t& vars, uint32_t code) {
    if (has_all(code, 0b0101)) vars.flow_ctrl = flow_both;
    if (code == 0b1011) vars.flow_ctrl = flow_tx;
    if (code == 0b1110) vars.flow_ctrl = flow_rx;
    report(vars, code, {{1, status::partner_symmetric}, {2, status::partner_asymmetric}});
}

void vlink_ext_phy_pause_read(handle on, vlink_vars_t& vars) {
    const uint32_t code = negotiated_pause(on);
    on.trace("Ext PHY pause result 0x%x\n", code);
    vlink_pause_result_apply(vars, code);
}

bool vlink_ext_phy_fc_resolve(handle on, vlink_vars_t& vars) {
    // If a fixed flow control is requested, the partner's pause bits don't change it. They are read nevertheless,
    // because link_status reports them.
    if (on.phy.req_flow_ctrl != flow_auto && on.is_automatic()) vlink_ext_phy_pause_read(on, vars);
    if (take_fixed_flow(on, vars) || !(vars.link_status & status::an_complete)) return false;

    vlink_ext_phy_pause_read(on, vars);
    return true;
}

void vlink_ext_phy_an_status(handle on, vlink_vars_t& vars) {
    constexpr uint32_t complete = 0x20, partner_negotiates = 1;
    report(vars, on.read_latched(an_status) ^ partner_negotiates,
           {{complete, status::an_complete}, {partner_negotiates, status::parallel_detection}});
}

result vlink_gp_status_apply(handle on, vlink_vars_t& vars, bool up, uint32_t speed_field, uint16_t duplex) {
    vars.link_status |= when(on.is_automatic(), status::an_enabled);
    on.trace(up ? "phy link up\n" : "phy link down\n");
    const speed* const found = std::ranges::find(speeds, speed_field, &speed::field);
    if (!up) {
        take_down(vars);
        vars.duplex = duplex_full;
        vars.flow_ctrl = flow_none;
    } else if (found == std::end(speeds)) {
        const bool is_known = speed_field == 0x400 || speed_field == 0x500;
        on.trace(is_known ? "link speed unsupported  gp_status 0x%x\n" : "link speed unsupported gp_status 0x%x\n",
                 speed_field);
        take_down(vars);
        return failed;
    } else {
        vars.phy_link_up = true;
        vars.line_speed = found->mbps;
        vars.link_status &= ~status::speed;
        vars.link_status |= status::up | (duplex == duplex_full ? found->full : found->half);
    }
    on.trace(" phy_link_up %x line_speed %d\n", vars.phy_link_up, vars.line_speed);
    return done;
}

void vlink_eee_lp_apply(handle on, vlink_vars_t& vars) {
    const uint32_t local = on.read(eee::offer), partner = on.read(eee::partner);
    bool active = false;
    for (const eee_speed& at : eee_speeds) {
        if (!(partner & at.abilities)) continue;
        vars.eee_status |= at.bit << eee::partner_at;
        if (!(local & at.abilities)) continue;
        on.trace("EEE negotiated - %s\n", at.name);
        active |= vars.line_speed == at.mbps;
    }
    if (!active) return;

    on.trace("EEE is active\n");
    vars.eee_status |= eee::active;
}

void vlink_eee_disable(handle on, vlink_vars_t& vars) {
    constexpr uint32_t low_power_enable = 0xA84C;
    on.set_grc(on.of_port(low_power_enable), 0);
    on.write(eee::offer, 0);
    vars.eee_status &= ~eee::offered;
}

uint32_t vlink_eee_timer_get(handle on) {
    const uint32_t mode = on.params.eee_mode;
    if (!(mode & eee::own_timer)) return timer_of_mode(on.read(shared::eee_timer) & 0xFF);
    return mode & eee::timer_is_value ? mode & 0xFFFFF : timer_of_mode(mode & 3);
}

result vlink_eee_timer_set(handle on, vlink_vars_t& vars, uint8_t mode) {
    constexpr uint32_t idle_threshold = 0xA8A0, tells_enabled = 1 << 28, tells_advertise = 1 << 29;
    const uint32_t wanted = on.params.eee_mode, timer = vlink_eee_timer_get(on);
    vars.eee_status &= ~(tells_enabled | tells_advertise);
    vars.eee_status |= uint32_t{mode} << eee::mode_at | when(wanted & eee::enabled, tells_enabled) |
                       when(wanted & eee::advertise, tells_advertise);
    if (timer == 0 && has_all(wanted, eee::advertise | eee::own_timer | eee::timer_is_value)) {
        on.trace("Error: Tx LPI is enabled with timer 0\n");
        return failed;
    }
    if (timer != 0) on.set_grc(on.of_port(idle_threshold), timer);

    vars.eee_status &= ~(eee::timer | eee::holds_value);
    vars.eee_status |= wanted & eee::timer_is_value ? timer >> 4 | eee::holds_value : mode_of_timer(timer);
    return done;
}
