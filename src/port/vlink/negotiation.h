// What a PHY offers its partner, and what came of it: pause, speed, energy-efficient Ethernet.
#pragma once
#include "port/vlink/handle.h"

namespace vlink {

// Where an offer has its two pause bits, the symmetric one first: in the page of clause 37 (as in ieee_fc), and in
// all others.
inline constexpr uint32_t cl37_pause_at = 7, pause_at = 10;
inline constexpr uint32_t cl37_pause = 3 << cl37_pause_at, pause_bits = 3 << pause_at;
constexpr uint32_t pause_offer(uint32_t ieee_fc) { return (ieee_fc & cl37_pause) << (pause_at - cl37_pause_at); }
uint32_t read_pause_code(handle on, reg local, reg partner, uint32_t first_bit);

inline constexpr uint32_t speed_field_bits = 0x3F00; // of a general status word

// Bits of a register that stand for bits of link_status.
struct meaning {
    uint32_t any_of, status;
};
void report(vlink_vars_t& vars, uint32_t value, std::initializer_list<meaning> meanings);
void report_partner_speeds(handle on, vlink_vars_t& vars, reg cl73_page, reg beyond_1g); // of the port's own SerDes

// The speed at which a 10G PHY shows a link, of the capabilities in WANTED; 0: none.
uint16_t read_line_speed(handle on, uint32_t wanted);
void trace_link(handle on, const vlink_vars_t& vars);

void enable_kam_if_wanted(handle on, reg next_pages); // of clause 37, on a backplane

// The flow control of a link that doesn't negotiate it. False: this one does, and has none so far.
bool take_fixed_flow(handle on, vlink_vars_t& vars);

// Bits of eee_mode, and of eee_status.
namespace eee {
inline constexpr uint32_t enabled = 1u << 31, advertise = 1 << 30, own_timer = 1 << 29, timer_is_value = 1 << 28;
inline constexpr uint32_t mode_at = 16, offered_at = 20, partner_at = 24;
inline constexpr uint32_t timer = 0xFFFF, offered = 0xF << offered_at, active = 1 << 30, holds_value = 1u << 31;
inline constexpr uint32_t at_100m = 1, at_1g = 2, at_10g = 4; // in those three fields
inline constexpr reg offer = an(0x3C), partner = an(0x3D);
}

}

uint16_t vlink_ieee_fc_get(vlink::handle on);
void vlink_ext_phy_an_advertise(vlink::handle on, vlink_vars_t& vars);
void vlink_pause_result_apply(vlink_vars_t& vars, uint32_t code); // the partner's two pause bits, then the own
void vlink_ext_phy_pause_read(vlink::handle on, vlink_vars_t& vars);
bool vlink_ext_phy_fc_resolve(vlink::handle on, vlink_vars_t& vars); // true: it is what was negotiated
void vlink_ext_phy_an_status(vlink::handle on, vlink_vars_t& vars);

// Fails, with the link down, for a speed that isn't supported.
vlink::result vlink_gp_status_apply(vlink::handle on, vlink_vars_t& vars, bool up, uint32_t speed_field,
                                    uint16_t duplex);

void vlink_eee_lp_apply(vlink::handle on, vlink_vars_t& vars);
void vlink_eee_disable(vlink::handle on, vlink_vars_t& vars);
uint32_t vlink_eee_timer_get(vlink::handle on);
vlink::result vlink_eee_timer_set(vlink::handle on, vlink_vars_t& vars, uint8_t mode); // fails for EEE with timer 0
