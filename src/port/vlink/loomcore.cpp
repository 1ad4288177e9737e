// The operations of the Loomcore, a SerDes inside the chip.
#include "port/vlink/loomcore.h"
#include "port/vlink/module.h"
#include "port/vlink/negotiation.h"
#include "port/vlink/operations.h"

using namespace vlink;
using namespace vlink::loomcore;

namespace {

enum interface : uint32_t { sgmii = 0, xfi = 1 << 24, sfi = 2 << 24, kr = 3 << 24, dxgxs = 4 << 24 };

constexpr reg core_control = pcs(0x8000), lane_loopbacks = pcs(0x8017), pcs_status = pcs(1);
constexpr reg lane_links = pcs(0x81D1), lanes_negotiated = pcs(0x81D4), looped_pair_link = pcs(0x834D);
constexpr reg lane_speeds[] = {pcs(0x81D2), pcs(0x81D3)}; // a byte for each lane
constexpr uint32_t manual_control = 0x10, interface_bits = 0xF << 24;

void vlink_loomcore_lane_pulse(handle on) {
    const uint32_t before = on.read(lane_reset);
    on.play({write(lane_reset, before | 1), write(lane_reset, before)});
}

void set_up_sgmii(handle on, vlink_vars_t& vars) {
    vars.phy_flags |= sgmii_mode;
    on.trace("Setting SGMII mode\n");
    vlink_loomcore_lane_init(on);
    vlink_loomcore_sgmii_set(on, gigabit::negotiated_sgmii);
}

void set_up_xfi(handle on, const vlink_vars_t& vars) {
    vlink_loomcore_lane_init(on);
    if (vars.line_speed == 10000) {
        on.trace("Setting 10G XFI\n");
        return vlink_loomcore_sfi_xfi_set(on, ten_gigabit::xfi);
    }
    on.trace(on.is_only_phy() ? "1G Fiber\n" : "10/100/1G SGMII\n");
    vlink_loomcore_sgmii_set(on, on.is_only_phy() ? gigabit::fiber : gigabit::sgmii);
}

void set_up_sfi(handle on) {
    constexpr uint32_t module_absent_pin = 3;
    if (lm_phy_gpio_read(on.device(), module_absent_pin)) {
        vlink_loomcore_tx_pin_set(on, true);
    } else {
        vlink_sfp_module_detect(on);
    }
    vlink_loomcore_lane_init(on);
    if (on.params.req_line_speed[0] == 10000 && on.phy.media_type != media_1g) {
        on.trace("Setting 10G SFI\n");
        return vlink_loomcore_sfi_xfi_set(on, ten_gigabit::sfi);
    }
    on.trace("Setting 1G Fiber\n");
    vlink_loomcore_sgmii_set(on, gigabit::fiber);
}

void set_up_kr(handle on, vlink_vars_t& vars) {
    if (on.params.loopback_mode != loopback_external) return vlink_loomcore_kr_an_set(on, vars);
    on.trace("Setting KR 10G-Force\n");
    vlink_loomcore_kr_force(on);
}

result set_up_dxgxs(handle on, const vlink_vars_t& vars) {
    if (vars.line_speed != 20000) {
        on.trace("Speed not supported yet\n");
        return failed;
    }
    on.trace("Setting 20G DXGXS\n");
    vlink_loomcore_dxgxs_set(on);
    vlink_sfp_module_detect(on);
    return done;
}

result set_up(handle on, vlink_vars_t& vars, uint32_t serdes_net_if) {
    const bool is_slow = on.phy.req_line_speed == 10 || on.phy.req_line_speed == 100;
    switch (is_slow ? sgmii : serdes_net_if) {
    case sgmii: set_up_sgmii(on, vars); return done;
    case xfi: set_up_xfi(on, vars); return done;
    case sfi: set_up_sfi(on); return done;
    case kr: set_up_kr(on, vars); return done;
    case dxgxs: return set_up_dxgxs(on, vars);
    default: on.trace("Unsupported Serdes Net Interface 0x%x\n", serdes_net_if); return failed;
    }
}

bool read_lane_link(handle on, vlink_vars_t& vars, uint32_t lane) {
    const uint32_t links = on.read(lane_links);
    on.trace("0x81d1 = 0x%x\n", links);
    const bool up = links & 0x1101u << lane; // in any of the lane's modes
    if (!up || !on.is_only_phy()) return up;

    if (on.is_automatic()) {
        report(vars, on.read(lanes_negotiated), {{0x1000u << lane, status::an_complete}});
        report(vars, on.read(pcs(serdes_reg::detection_of_10g)), {{0x8000, status::parallel_detection}});
    }
    vlink_ext_phy_fc_resolve(on, vars);
    vars.duplex = duplex_full;
    return true;
}

bool read_pair_link(handle on, vlink_vars_t& vars) {
    const uint32_t before = on.read(pcs_status), now = on.read(pcs_status);
    on.trace("PCS RX link status = 0x%x-->0x%x\n", before, now);
    if (now & has_link) vlink_ext_phy_fc_resolve(on, vars);
    return now & has_link;
}

bool read_link(handle on, vlink_vars_t& vars, uint32_t lane) {
    constexpr uint32_t supports_20g = 1 << 21;
    if (on.params.loopback_mode != loopback_none && on.has(two_lanes)) return on.read_latched(looped_pair_link) & 1;
    if (on.phy.req_line_speed <= 10000 || !(on.phy.supported & supports_20g)) return read_lane_link(on, vars, lane);
    return read_pair_link(on, vars);
}

// Returns a bit for each lane that the port uses.
uint32_t lanes_of_port(handle on) { return (on.has(two_lanes) ? 3u : 1u) << vlink_lane_of_port(on); }

}

result vlink_loomcore_config_init(handle on, vlink_vars_t& vars) {
    const uint32_t serdes_net_if = on.read(shared::net_interface) & interface_bits;
    on.trace("Begin Loomcore init, link_speed %d, serdes_net_if = 0x%x\n", vars.line_speed, serdes_net_if);
    vlink_aer_select(on);
    vlink_loomcore_lane_hold(on, true);
    vars.phy_flags |= loomcore_set_up;

    const result ended = set_up(on, vars, serdes_net_if);
    if (ended == done) vlink_loomcore_lane_pulse(on);
    vlink_loomcore_lane_hold(on, false);
    if (ended == done) on.trace("Exit config init\n");
    return ended;
}

uint8_t vlink_loomcore_read_status(handle on, vlink_vars_t& vars) {
    const uint32_t lane = vlink_lane_of_port(on);
    const bool up = read_link(on, vars, lane);
    report_partner_speeds(on, vars, an_partner_offer, pcs(serdes_reg::partner_beyond_1g));

    const uint32_t speeds = on.read(lane_speeds[lane >= 2]);
    on.trace("lane %d gp_speed 0x%x\n", lane, speeds);
    vlink_loomcore_lane_pulse(on);
    const uint32_t of_lane = lane % 2 ? speeds : speeds << 8;
    const result ended = vlink_gp_status_apply(on, vars, up, of_lane & speed_field_bits, duplex_full);
    if (!up && on.phy.media_type == media_kr && !on.has(two_lanes)) vars.link_checks = link_checks;
    trace_link(on, vars);
    return ended;
}

// Resets the port's lanes. They stay in reset until config_init is called again.
void vlink_loomcore_link_reset(handle on) {
    vlink_loomcore_tx_pin_set(on, false);
    for (size_t i = 0; i < on.params.num_phys && i < on.params.phys.size(); ++i)
        vlink_emac_mdio_mode_set({on.params.phys[i], on.params});

    // The register lane_modes has two fields of two bits for each lane. This number has the value 1 in the fields of
    // the port's lanes, and 0 in the others.
    const uint32_t modes = (on.has(two_lanes) ? 0x505u : 0x101u) << 2 * vlink_lane_of_port(on);
    vlink_aer_select(on);
    vlink_loomcore_lane_hold(on, true);
    on.play({clear(mii_control, control::loopback), clear(pcs_control, 1), whole_core,
             clear(core_control, manual_control), clear(lane_loopbacks, 0xFF),
             set(lane_power, 0x11 * lanes_of_port(on)), change(lane_modes, 3 * modes, modes), select_lane});
}

void vlink_loomcore_config_loopback(handle on) {
    on.trace("Setting Loomcore loopback type %x, speed %d\n", on.params.loopback_mode, on.phy.req_line_speed);
    if (on.phy.req_line_speed >= 10000) return on.play({set(mii_control, control::loopback), set(pcs_control, 1)});
    on.play({whole_core, set(core_control, manual_control), set(lane_loopbacks, lanes_of_port(on)), select_lane});
}

void vlink_loomcore_hw_reset(handle on) {
    constexpr std::pair<uint32_t, uint32_t> power_down[] = {{0xAC30, 0x0C0E}, {0xAA74, 1}, {0xAA78, 0}, {0xAA7C, 0}};
    vlink_sfp_module_power_pin_set(on, false);
    for (const auto& [address, value] : power_down) on.set_grc(address, value);
}
