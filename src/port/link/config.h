// The configuration of a port. It combines what the NVRAM says about the board's wiring with what the user has asked
// for.
#pragma once
#include "chip/lm_device.h"
#include "port/link/modes.h"

namespace port {

inline constexpr uint32_t usual_speed = 10000; // in Mb/s, as all speeds in this module
inline constexpr uint8_t no_pin = 255;

// clang-format off
enum core_type : uint8_t { kavrel, penrik, kavrel_16nm, penrik_16nm, vostrel };
enum phy_type : uint8_t { phy_direct = 0, phy_qp456 = 1, phy_qp488e = 3, phy_qp494 = 4, phy_qx757 = 6, phy_qg194 = 7 };
enum loopback : uint8_t { loop_none, loop_internal_phy, loop_external_phy, loop_external, loop_mac };
enum pause_way : uint8_t { pause_none, pause_rx, pause_tx, pause_both };
enum pause_control : uint8_t { pause_negotiated = 1, pause_by_priority = 2 };
enum ability : uint16_t {
    can_1g = 1, can_10g = 2, can_25g = 4, can_40g = 8, can_50g = 0x10, can_100g = 0x20,
    can_eee_1g = 0x1000, can_eee_10g = 0x2000, can_100m = 0x8000,
};
enum option : uint16_t {
    with_eee = 1, with_base_r_fec = 2, without_tx_lpi = 4, laser_held_off = 8, power_held_off = 0x10,
    with_rs_fec = 0x20, with_training = 0x40, no_link_flap = 0x80, fec_negotiated = 0x8000,
};
// clang-format on
inline constexpr uint8_t backplane = 1;   // a value of interface_type
inline constexpr uint8_t ports_swap = 16; // a flag in board_cfg_flags

constexpr bool is_10gbase_t(uint8_t phy) { return phy == phy_qp456 || phy == phy_qp488e || phy == phy_qp494; }

// How the lanes are connected on the board. The members swap_rx and swap_tx have four bits for each lane: the number of
// the lane that it is connected to. The members polarity_rx and polarity_tx have one bit for each lane.
struct lane_wiring {
    uint32_t swap_rx = 0, swap_tx = 0;
    uint8_t polarity_rx = 0, polarity_tx = 0;
};

struct lane_taps {
    int16_t pre = 0, main = 0, post = 0, amplitude = 0;
    int16_t pam4_pre = 0, pam4_main = 0, pam4_post = 0, pam4_pre2 = 0, pam4_post2 = 0, pam4_post3 = 0;
};

}

// The configuration of a port. It has those members of the firmware's structure pm_phy_cfg that this module needs,
// under the same names, except for `lanes` and `taps`.
struct lm_pm_port_config_t {
    uint32_t speed = 0; // 0 if the speed is negotiated
    uint16_t mtu = 0;
    uint8_t port_idx = 0, pm_port_num = 0; // pm_port_num is the place of the port's MAC in the port macro
    bool an_enabled = false;
    uint8_t an_prot = 0, interface_type = 0;
    uint16_t autoneg_cap = 0, option_flag = 0;
    uint8_t pause_ctrl = 0, forced_pause = 0, auto_pause = 0;
    uint8_t lpbk = 0, conn_type = 0, tx_ctrl_threshold = 0;
    chip::mac_address mac_addr{};

    uint8_t core_type = 0, num_of_lanes = 0, phy_ref_clock = 0;
    uint32_t core_addr = 0;
    uint8_t port_mode = 0, board_port_mode = 0, port_layout = 0, board_cfg_flags = 0;
    port::lane_wiring lanes;
    std::array<port::lane_taps, 4> taps{};

    bool phy_selection = false; // the port uses the board's second PHY
    uint8_t external_phy_type = 0, external_phy_address = 0, ext_phy2_type = 0;
    // The numbers of GPIO pins.
    uint8_t sfp_ctrl_tx_laser = 0, sfp_ctrl_pwr_dis = 0, qsfp_ctrl_lp_mode = 0, qsfp_ctrl_reset = 0;
    uint8_t fw_led_mode = 0, led_mode = 0, led0_speeds = 0, led1_speeds = 0;
};

lm_pm_port_config_t lm_fill_pm_port_config(const lm_device& device);

inline port::mode_traits traits_of(const lm_pm_port_config_t& config) {
    return port::traits_of(config.port_mode, config.phy_selection);
}
uint8_t lm_hw_pm_get_phy_type(const lm_pm_port_config_t& config);
// Returns how the SerDes core must connect its lanes.
port::lane_wiring lm_hw_pm_get_lane_map(const lm_pm_port_config_t& config);
// Returns the order of the ports, for the chip's swap registers: four bits for each port.
uint32_t lm_hw_pm_get_swap_word(const lm_pm_port_config_t& config);
