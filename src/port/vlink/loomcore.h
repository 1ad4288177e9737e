// The Loomcore, a SerDes inside the chip: the modes in which its lanes can work.
#pragma once
#include "port/vlink/handle.h"

namespace vlink::loomcore {

inline constexpr reg mii_control = pcs(0xFFE0), pcs_control = pcs(0), lane_reset = pcs(0x8345);
inline constexpr reg lane_power = pcs(0x8015), lane_modes = pcs(0x8016); // both have fields for every lane
inline constexpr step whole_core = write(lane_address, 0);
inline constexpr uint8_t link_checks = 4; // number of checks for a new backplane link

enum class gigabit { sgmii, negotiated_sgmii, fiber };
enum class ten_gigabit { xfi, sfi };

}

void vlink_loomcore_lane_hold(vlink::handle on, bool held);
void vlink_loomcore_lane_init(vlink::handle on);
void vlink_loomcore_sgmii_set(vlink::handle on, vlink::loomcore::gigabit mode);
void vlink_loomcore_sfi_xfi_set(vlink::handle on, vlink::loomcore::ten_gigabit mode);
void vlink_loomcore_kr_an_set(vlink::handle on, vlink_vars_t& vars);
void vlink_loomcore_kr_force(vlink::handle on);
void vlink_loomcore_dxgxs_set(vlink::handle on);
