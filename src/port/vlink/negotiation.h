// Autonegotiation: what a PHY offers to its link partner, and what both agree on. That is flow control, speed, and
// energy-efficient Ethernet (EEE).
#pragma once
#include "port/vlink/handle.h"

namespace vlink {

// The position of the two pause bits in an autonegotiation page: cl37_pause_at in a page of clause 37 and in ieee_fc,
// pause_at in all other pages. The lower of the two bits stands for symmetric pause.
inline constexpr uint32_t cl37_pause_at = 7, pause_at = 10;
inline constexpr uint32_t cl37_pause = 3 << cl37_pause_at, pause_bits = 3 << pause_at;
constexpr uint32_t pause_offer(uint32_t ieee_fc) { return (ieee_fc & cl37_pause) << (pause_at - cl37_pause_at); }
uint32_t read_pause_code(handle on, reg local, reg partner, uint32_t first_bit);

inline constexpr uint32_t speed_field_bits = 0x3F00; // the speed in a general status word

// If a register has any of the bits ANY_OF, the bits STATUS are set in link_status.
struct meaning {
    uint32_t any_of, status;
};
void report(vlink_vars_t& vars, uint32_t value, std::initializer_list<meaning> meanings);
// Reports which speeds the link partner offers, if the port has no external PHY.
void report_partner_speeds(handle on, vlink_vars_t& vars, reg cl73_page, reg beyond_1g);

// Returns the speed in Mbit/s at which a 10G PHY has a link, or 0 if it has none. WANTED has a bit for each speed that
// counts; a link at another speed is ignored.
uint16_t read_line_speed(handle on, uint32_t wanted);
void trace_link(handle on, const vlink_vars_t& vars);

void enable_kam_if_wanted(handle on, reg next_pages); // KAM is one of the autonegotiation protocols

// Sets the flow control of a link that doesn't negotiate it. Returns false if the link negotiates its flow control,
// which is then `flow_none` until the result is known.
bool take_fixed_flow(handle on, vlink_vars_t& vars);

// Bits of eee_mode and eee_status, the settings and the state of energy-efficient Ethernet.
namespace eee {
inline constexpr uint32_t enabled = 1u << 31, advertise = 1 << 30, own_timer = 1 << 29, timer_is_value = 1 << 28;
inline constexpr uint32_t mode_at = 16, offered_at = 20, partner_at = 24;
inline constexpr uint32_t timer = 0xFFFF, offered = 0xF << offered_at, active = 1 << 30, holds_value = 1u << 31;
inline constexpr uint32_t at_100m = 1, at_1g = 2, at_10g = 4; // in the fields mode_at, offered_at and partner_at
inline constexpr reg offer = an(0x3C), partner = an(0x3D);
}

}

uint16_t vlink_ieee_fc_get(vlink::handle on);
void vlink_ext_phy_an_advertise(vlink::handle on, vlink_vars_t& vars);
// Sets the flow control that results from the pause bits of both sides. Bits 0 and 1 of CODE are the link partner's
// pause bits, bits 2 and 3 are our own.
void vlink_pause_result_apply(vlink_vars_t& vars, uint32_t code);
void vlink_ext_phy_pause_read(vlink::handle on, vlink_vars_t& vars);
bool vlink_ext_phy_fc_resolve(vlink::handle on, vlink_vars_t& vars); // returns whether flow control was negotiated
void vlink_ext_phy_an_status(vlink::handle on, vlink_vars_t& vars);

// Stores the state and the speed of a link. If the speed isn't supported, the function stores that the link is down,
// and returns `failed`.
vlink::result vlink_gp_status_apply(vlink::handle on, vlink_vars_t& vars, bool up, uint32_t speed_field,
                                    uint16_t duplex);

void vlink_eee_lp_apply(vlink::handle on, vlink_vars_t& vars);
void vlink_eee_disable(vlink::handle on, vlink_vars_t& vars);
uint32_t vlink_eee_timer_get(vlink::handle on);
// Sets the timer of energy-efficient Ethernet (EEE). Fails if EEE is requested with a timer of 0.
vlink::result vlink_eee_timer_set(vlink::handle on, vlink_vars_t& vars, uint8_t mode);
