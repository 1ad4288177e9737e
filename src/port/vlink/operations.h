// The operations of all kinds of PHYs, by family. The templates in templates.cpp refer to them.
#pragma once
#include "port/vlink/handle.h"

// The port's own SerDes. Its read_status stores in the link's state whether the link is up. It returns 0, or 1 if the
// link's speed isn't supported.
vlink::config_init_op vlink_serdes_config_init, vlink_loomcore_config_init;
vlink::read_status_op vlink_serdes_read_status, vlink_loomcore_read_status;
vlink::plain_op vlink_serdes_link_reset, vlink_xgxs_config_loopback;
vlink::plain_op vlink_loomcore_link_reset, vlink_loomcore_config_loopback, vlink_loomcore_hw_reset;
vlink::action_op vlink_xgxs_phy_specific_func;

// Optical PHYs.
vlink::config_init_op vlink_QP11_config_init, vlink_QP12_config_init, vlink_QP21_config_init, vlink_QP22_config_init;
vlink::read_status_op vlink_QP11_read_status, vlink_QP12_QP21_read_status, vlink_QP21_read_status,
    vlink_QP22_read_status;
vlink::plain_op vlink_ext_phy_link_reset_common, vlink_QP21_link_reset, vlink_QP21_config_loopback;
vlink::plain_op vlink_QP22_link_reset, vlink_QP22_hw_reset;
vlink::led_op vlink_QP22_set_link_led;
vlink::action_op vlink_QP22_phy_specific_func;

// The backplane PHY.
vlink::config_init_op vlink_QP31_config_init;
vlink::read_status_op vlink_QP31_read_status;
vlink::plain_op vlink_QP31_link_reset;
vlink::action_op vlink_QP31_phy_specific_func;

// Copper PHYs.
vlink::config_init_op vlink_SFX7101_config_init, vlink_QP4xx_t700_config_init, vlink_QP4xx_copper_an_set,
    vlink_QG51SE_config_init;
vlink::read_status_op vlink_SFX7101_read_status, vlink_QG51SE_read_status;
vlink::plain_op vlink_SFX7101_config_loopback, vlink_SFX7101_hw_reset;
vlink::plain_op vlink_QP4xx_t700_link_reset, vlink_QP4xx_t700_hw_reset, vlink_QP4xx_link_reset, vlink_QP433_hw_reset;
vlink::plain_op vlink_QG51SE_link_reset, vlink_QG51SE_config_loopback;
vlink::led_op vlink_SFX7101_set_link_led, vlink_QG51SE_set_link_led;
vlink::action_op vlink_QP4xx_phy_specific_func, vlink_QG51SE_phy_specific_func;

namespace vlink {

// Returns the bits of a control register that force this speed of SGMII, or no_sgmii_speed if SGMII has no such speed.
inline constexpr uint32_t no_sgmii_speed = ~0u;
constexpr uint32_t sgmii_speed_bits(uint32_t mbps) {
    return mbps == 10 ? 0 : mbps == 100 ? control::speed_100 : mbps == 1000 ? control::speed_1000 : no_sgmii_speed;
}

// Returns the value that a PHY's register takes for an LED mode from 0 to 3, or 0 for any other mode.
constexpr uint32_t for_led_mode(uint8_t mode, std::array<uint32_t, 4> values) { return mode < 4 ? values[mode] : 0; }

}
