// Describes the firmware's record of a port, with the configuration of its MAC and its PHY.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr const char* pause_directions = "RX(0:0) TX(1:1)";
inline constexpr const char* each_function =
    "PF0(0:0) PF1(1:1) PF2(2:2) PF3(3:3) PF4(4:4) PF5(5:5)\n"
    "PF6(6:6) PF7(7:7) PF8(8:8) PF9(9:9) PF10(10:10) PF11(11:11)\n"
    "PF12(12:12) PF13(13:13) PF14(14:14) PF15(15:15)";
inline constexpr const char* port_modes =
    "0=1X10G 1=2X10G 2=4X10G 3=1X25G 4=2X25G 5=1X40G 6=1X50G 7=2X10G_P_2X25G 8=2X10G_P_1X50G 9=1X100G 10=2X50G "
    "11=4X25G 12=2X100G 13=2X100G_PAM4 14=1X200G 15=1X100G_PAM4 16=1X50G_PAM4 17=2X50G_PAM4 18=2X200G_PAM4 "
    "19=4X50G 20=4X50G_PAM4";
inline constexpr const char* lane_swaps =
    "LANE0(3:0) LANE1(7:4) LANE2(11:8) LANE3(15:12) LANE4(19:16) LANE5(23:20)\n"
    "LANE6(27:24) LANE7(31:28)";
inline constexpr const char* lane_polarities =
    "LANE0(0:0) LANE1(1:1) LANE2(2:2) LANE3(3:3) LANE4(4:4) LANE5(5:5)\n"
    "LANE6(6:6) LANE7(7:7)";
inline constexpr const char* speed_capabilities =
    "1G(0:0) 10G(1:1) 25G(2:2) 40G(3:3) 50G(4:4) 100G(5:5)\n"
    "200G(6:6) 50G_PAM4(7:7) 100G_PAM4(8:8) 100M(15:15)";
inline constexpr const char* negotiated_speeds =
    "1GBPS(0:0) 10GBPS(1:1) 25GBPS(2:2) 40GBPS(3:3) 50GBPS(4:4)\n"
    "100GBPS(5:5) 200GBPS(6:6) 2_5GBPS(8:8) 20GBPS(9:9) EEE_1GBPS(12:12)\n"
    "EEE_10GBPS(13:13) 100MBPS(15:15)";
inline constexpr const char* forced_speeds =
    "DRV_1G(0:0) DRV_10G(1:1) DRV_25G(2:2) DRV_40G(3:3) DRV_50G(4:4)\n"
    "DRV_100G(5:5) DRV_200G(6:6)";

inline constexpr member pm_phy_cfg_members[] = {
    {  0, "speed",                    4,      form::dec, {
        .names = "0=NONE 10=10M 100=100M 1000=1G 10000=10G 25000=25G 40000=40G 50000=50G 50100=50G_PAM4 "
                 "100000=100G 100100=100G_PAM4 200000=200G"}},
    {  4, "mtu",                      2,      form::dec},
    {  6, "port_idx",                 1,      form::dec},
    {  7, "an_enabled",               1,      form::hex},
    {  8, "an_prot",                  1,      form::hex, {
        .names = "0=KAM 1=CONSORTIUM 2=IEEE8023_BY 3=KAM_ONLY 4=CONSORTIUM_ONLY"}},
    {  9, "interface_type",           1,      form::hex, {
        .names = "0=BYPASS 1=KR 2=KR2 3=KR4 4=XFI 5=SFI 6=1000X 7=SGMII"}},
    { 10, "autoneg_cap",              2,      form::hex, {
        .groups = "1GBPS(0:0) 10GBPS(1:1) 25GBPS(2:2) 40GBPS(3:3) 50GBPS(4:4)\n"
                  "100GBPS(5:5) 200GBPS(6:6) 50GBPS_PAM4(7:7) 100GBPS_PAM4(8:8)\n"
                  "2_5GBPS(9:9) 20GBPS(10:10) EEE_1GBPS(12:12) EEE_10GBPS(13:13) 100MBPS(15:15)"}},
    { 12, "option_flag",              2,      form::hex, {
        .groups = "EEE(0:0) FEC(1:1) EEE_DIS_TX_LPI(2:2) SFP_DISABLE_LASER(3:3)\n"
                  "SFP_DISABLE_POWER(4:4) FEC_CL91(5:5) LINK_TRAINING(6:6) NO_LINK_FLAP(7:7)\n"
                  "SFP_LASER_OFF(8:8) FEC_RS544_1XN(9:9) FEC_RS544_2XN(10:10) FEC_RS272_1XN(11:11)\n"
                  "FEC_RS272_2XN(12:12) NRZ_SUPPORT(13:13) PAM4_SUPPORT(14:14) FEC_AUTONEG_ENABLED(15:15)"}},
    { 14, "eee_tpi_timer",            2,      form::hex},
    { 16, "pause_ctrl",               1,      form::hexdec, {.groups = "AN_ENABLE(0:0){1=DEFAULT} PFC_ENABLE(1:1)"}},
    { 17, "forced_pause",             1,      form::hexdec, {.groups = pause_directions}},
    { 18, "auto_pause",               1,      form::hexdec, {.groups = pause_directions}},
    { 19, "lpbk",                     1,      form::hex, {
        .names = "0=NONE 1=INT_PHY 2=EXT_PHY 3=EXT 4=MAC 255=NOT_SUPPORTED"}},
    { 20, "core_type",                1,      form::hex, {
        .names = "0=KAVREL 1=PENRIK 2=KAVREL_16NM 3=PENRIK_16NM 4=VOSTREL"}},
    { 21, "num_of_lanes",             1,      form::hex},
    { 22, "mru",                      2,      form::dec},
    { 24, "port_mode",                1,      form::hex, {.names = port_modes}},
    { 25, "nrz_txfir_cfg",            1,      form::hex, {.names = "0=DISABLED 1=ENABLED"}},
    { 26, "phy_selection",            1,      form::hex, {.names = "0=PRIMARY 1=SECONDARY"}},
    { 27, "phy_ref_clock",            1,      form::hex, {.names = "0=312_5_MHZ 1=156_25_MHZ"}},
    { 28, "lane_swap_rx",             4,      form::hex, {.groups = lane_swaps}},
    { 32, "lane_swap_tx",             4,      form::hex, {.groups = lane_swaps}},
    { 36, "lane_polarity_rx",         1,      form::hex, {.groups = lane_polarities}},
    { 37, "lane_polarity_tx",         1,      form::hex, {.groups = lane_polarities}},
    { 38, "speed_priority",           1,      form::hex, {.names = "0=NONE 1=NRZ_10_40 2=NRZ_OTHER 3=PAM4"}},
    { 39, "board_port_mode",          1,      form::hex, {.names = port_modes}},
    { 40, "ad_speed_exclude",         4,      form::hex},
    { 44, "active_fec",               1,      form::hex, {
        .names = "0=FEC_NONE 1=FEC 2=FEC_CL91 3=FEC_RS544_1XN 4=FEC_RS544_2XN 5=FEC_RS272_1XN 6=FEC_RS272_2XN"}},
    { 45, "lpbk_support",             1,      form::hex, {.groups = "LOCAL(0:0) REMOTE(1:1) EXTERNAL(2:2)"}},
    { 46, "conn_type",                1,      form::hex, {.names = "0=UNKNOWN 1=TP 2=DAC 3=FIBER"}},
    { 48, "driver_current",           {1, 4}, form::hex},
    { 52, "speed_cap_mask_drv",       2,      form::hex, {.groups = speed_capabilities}},
    { 54, "speed_cap_mask_fw",        2,      form::hex, {.groups = speed_capabilities}},
    { 56, "fw_led_mode",              1,      form::hex, {.names = "0=LINK 1=ON 2=OFF"}},
    { 57, "optic_module",             1,      form::hex, {
        .names = "0=I2C_SEL_0 1=I2C_SEL_1 2=I2C_SEL_2 3=I2C_SEL_3 4=I2C_SEL_4 255=I2C_SEL_NA"}},
    { 58, "external_phy_type",        1,      form::hex, {
        .names = "0=DIRECT 1=CVNQP456 2=RSVD 3=CVNQP488E 4=CVNQP494 5=CVNQX328 6=CVNQX757 7=CVNQG194"}},
    { 59, "external_phy_address",     1,      form::hex},
    { 60, "core_addr",                4,      form::hex},
    { 64, "sfp_ctrl_tx_laser",        1,      form::hex},
    { 65, "sfp_ctrl_mod_abs",         1,      form::hex},
    { 66, "sfp_ctrl_pwr_dis",         1,      form::hex},
    { 67, "sfp_ctrl_modsel",          1,      form::hex},
    { 68, "qsfp_ctrl_wrong_mod_type", 1,      form::hex},
    { 69, "qsfp_ctrl_cur_fault",      1,      form::hex},
    { 70, "qsfp_ctrl_lp_mode",        1,      form::hex},
    { 71, "qsfp_ctrl_reset",          1,      form::hex},
    { 72, "led_mode",                 1,      form::hex, {
        .names = "0=MAC1 1=PHY1 2=PHY2 3=PHY3 4=MAC2 5=PHY4 6=PHY5 7=PHY6 8=MAC3 9=PHY7 10=PHY8 11=PHY9 12=MAC4 "
                 "13=PHY10 14=PHY11 15=PHY12"}},
    { 73, "led0_speeds",              1,      form::hex},
    { 74, "led1_speeds",              1,      form::hex},
    { 75, "traffic_led",              1,      form::hex},
    { 76, "mac_addr",                 {1, 6}, form::mac},
    { 82, "port_layout",              1,      form::hex, {
        .names = "0=2P_01 1=2P_10 2=4P_0123 3=4P_1032 4=4P_2301 5=4P_3210"}},
    { 83, "board_cfg_flags",          1,      form::hex, {
        .groups = "HIDE_PORT_0(0:0) HIDE_PORT_1(1:1) HIDE_PORT_2(2:2) HIDE_PORT_3(3:3) PORT_SWAP(4:4)"}},
    { 84, "ext_phy2_type",            1,      form::hex},
    { 85, "ext_phy2_addr",            1,      form::hex},
    { 86, "ext_phy2_device_id",       2,      form::hex},
    { 88, "pm_port_num",              1,      form::hex},
    { 89, "sw_led_speed0_gpio",       1,      form::hex},
    { 90, "sw_led_speed1_gpio",       1,      form::hex},
    { 91, "sw_led_act_gpio",          1,      form::hex},
    { 92, "pdev",                     4,      form::location},
    { 96, "mdio_rd_divisor",          2,      form::hex},
    { 98, "mdio_wr_divisor",          2,      form::hex},
    {100, "tx_ctrl_threshold",        1,      form::hex},
    {101, "sfp_ctrl_tx_fault",        1,      form::hex},
    {102, "lasi_pin",                 1,      form::hex},
    {103, "pam4_txfir_cfg",           1,      form::hex, {.names = "0=DISABLED 1=ENABLED"}},
    {104, "nrz_txfir_pre",            {2, 4}, form::signed_dec},
    {112, "nrz_txfir_main",           {2, 4}, form::signed_dec},
    {120, "nrz_txfir_post",           {2, 4}, form::signed_dec},
    {128, "pam4_txfir_pre",           {2, 8}, form::signed_dec},
    {144, "pam4_txfir_main",          {2, 8}, form::signed_dec},
    {160, "pam4_txfir_post",          {2, 8}, form::signed_dec},
    {176, "pam4_txfir_pre2",          {2, 8}, form::signed_dec},
    {192, "pam4_txfir_post2",         {2, 8}, form::signed_dec},
    {208, "pam4_txfir_post3",         {2, 8}, form::signed_dec},
};
inline constexpr layout pm_phy_cfg{"pm_phy_cfg", 224, pm_phy_cfg_members};

inline constexpr member tx_pri_cos_mapping_members[] = {
    {0, "tx", {1, 8}, form::hex},
};
inline constexpr layout tx_pri_cos_mapping{"tx_pri_cos_mapping", 8, tx_pri_cos_mapping_members, {
    .columns = {.row = " 0x%-11x%s\n"}}};

inline constexpr member rx_pri_cos_mapping_members[] = {
    {0, "rx", {1, 8}, form::hex},
};
inline constexpr layout rx_pri_cos_mapping{"rx_pri_cos_mapping", 8, rx_pri_cos_mapping_members, {
    .columns = {.row = " 0x%-11x%s\n"}}};

inline constexpr member dscp_mask_pri_mapping_members[] = {
    {0, "mask", 1, form::hexdec},
    {1, "pri",  1, form::hexdec},
};
inline constexpr layout dscp_mask_pri_mapping{"dscp_mask_pri_mapping", 2, dscp_mask_pri_mapping_members, {
    .key = {"mask pri"}}};

inline constexpr member port_info_members[] = {
    {  0, "actual_size",             2,      form::dec},
    {  2, "flags",                   2,      form::hex, {
        .groups = "CFG_PRESENT(0:0) PM_INITIALIZED(1:1) LINK(2:2){0=DOWN 1=UP} FORCED_DOWN(3:3)\n"
                  "10GBASET(4:4) MAGIC_PKT_WOL(5:5) INT_PKT_WOL(6:6) DUAL_MEDIA_SUPPORT(7:7)\n"
                  "EEE_CAPABLE(8:8) EEE_ACTIVE(9:9) LINK_INIT_PENDING(10:10) FW_DCBX_AGENT_ENABLED(11:11)\n"
                  "FW_LLDP_AGENT_ENABLED(12:12) FW_PORT_DISABLED(13:13) TOTAL_HOST_PORT_CONTROL(14:14)"}},
    {  4, "link_speed",              2,      form::dec, {
        .names = "0=NO_LINK 1=100MBPS 10=1GBPS 20=2GBPS 25=2500MBPS 100=10GBPS 200=20GBPS 250=25GBPS 400=40GBPS "
                 "500=50GBPS 501=50GBPS_PAM4 1000=100GBPS 1001=100GBPS_PAM4 2000=200GBPS 65535=UNKNOWN"}},
    {  6, "pause",                   1,      form::hexdec, {.groups = pause_directions}},
    {  7, "lp_pause_cap",            1,      form::hexdec, {.groups = pause_directions}},
    {  8, "pm_info",                 pm_phy_cfg, form::structure},
    {232, "tx_stats_ptr",            4,      form::location},
    {236, "rx_stats_ptr",            4,      form::location},
    {240, "user_cnt",                1,      form::dec},
    {241, "first_pf",                1,      form::dec},
    {242, "link_down_time",          1,      form::dec},
    {244, "link_tick_count",         2,      form::dec},
    {246, "eee_link_partner_cap",    1,      form::hexdec, {.groups = "100M(0:0) 1G(1:1) 10G(2:2)"}},
    {247, "npar_cnt",                1,      form::hex},
    {248, "npar_mode",               1,      form::hex, {
        .names = "1=SINGLE_FUNC 2=NPAR1_0 6=UFP 8=FLEXQBG 9=NPAR1_2 100=MULTI_HOST"}},
    {249, "mgmt_flags",              1,      form::hex, {.groups = "H2B_ENABLE(0:0) CLR_STATS(1:1)"}},
    {250, "npar_map",                2,      form::hex, {.groups = each_function}},
    {252, "npar_active_cnt",         1,      form::hex},
    {255, "pfcenable_bmap",          1,      form::hex},
    {256, "tx_pri_cos_map",          tx_pri_cos_mapping, form::structure},
    {264, "rx_pri_cos_map",          rx_pri_cos_mapping, form::structure},
    {272, "mplstc_pri_map",          {1, 8}, form::hex},
    {280, "vlanpri_pri_map",         {1, 8}, form::hex},
    {288, "dscp_mask_pri_map",       {dscp_mask_pri_mapping, 256}, form::list},
    {800, "hw_default_mplstc_pri",   1,      form::hex},
    {801, "hw_default_dscp_pri",     1,      form::hex},
    {802, "default_dscp_pri",        1,      form::hex},
    {803, "hw_default_vlan_pri",     1,      form::hex},
    {804, "app_cfg",                 {8, 2}, form::dcbx_entries},
    {820, "rotate_speed_flags",      1,      form::hex, {
        .groups = "AN_FORCED_SPEED(0:0) AN_PROTOCOL(1:1) AUTO_DETECT(2:2)"}},
    {821, "cached_speed_mode",       1,      form::hex, {.names = "0=NONE 1=CONTINUE 2=RESET"}},
    {822, "cached_speed_state",      1,      form::hex},
    {824, "auto_detect_state_ptr",   4,      form::location},
    {828, "rotate_an_cap",           4,      form::hex, {.groups = negotiated_speeds}},
    {832, "rotate_forced_cap",       4,      form::hex, {.groups = forced_speeds}},
    {836, "auto_detect_an_cap",      4,      form::hex, {.groups = negotiated_speeds}},
    {840, "auto_detect_forced_cap",  4,      form::hex, {.groups = forced_speeds}},
    {844, "auto_detect_timeout",     {4, 8}, form::dec},
    {876, "port_dep",                2,      form::hex},
    {878, "link_toggle_cnt",         2,      form::dec},
    {880, "auto_detect_flags",       1,      form::hex, {
        .groups = "FEC_CL74(0:0) FEC_CL91(1:1) FEC_RS544_1XN(2:2) FEC_RS544_2XN(3:3)\n"
                  "LINK_TRAINING(4:4) FEC_RS272_1XN(5:5) FEC_RS272_2XN(6:6) PAM4_NO_LINK_TRAINING(7:7)"}},
    {881, "evb_mode",                1,      form::hex, {.names = "0=VEB 1=VEPA 2=NONE"}},
    {883, "link_control_policy",     1,      form::hex},
    {884, "lt_toggle_time",          4,      form::hex},
    {888, "d0_speed_cap_mask_drv",   2,      form::hex, {.groups = speed_capabilities}},
    {890, "d0_speed_cap_mask_fw",    2,      form::hex, {.groups = speed_capabilities}},
    {892, "d3_speed_cap_mask_drv",   2,      form::hex, {.groups = speed_capabilities}},
    {894, "d3_speed_cap_mask_fw",    2,      form::hex, {.groups = speed_capabilities}},
    {896, "d0_speed",                4,      form::dec},
    {900, "d3_speed",                4,      form::dec},
    {904, "rx_stats_ext_ptr",        4,      form::location},
    {908, "pm_rr_cnt",               2,      form::dec},
    {910, "i2c_gpio_mux",            {2, 2}, form::hex, {.groups = "SEL(7:0){255=NO_MUX} VALUE(15:8)"}},
    {914, "i2c_reset_count",         2,      form::hex},
    {916, "padding",                 {2, 2}, form::hex},
    {920, "i2c_ctx",                 4,      form::location},
    {924, "tx_stats_ext_ptr",        4,      form::location},
    {928, "ha_flags",                1,      form::dec, {.groups = "ACTIVE(0:0)"}},
    {929, "ha_partner_port",         1,      form::dec},
    {930, "ha_link_bitmap",          1,      form::dec},
    {932, "supported_sfp_sidebands", 4,      form::hex},
    {936, "total_pf_ifup_count",     4,      form::dec},
    {940, "total_vf_ifup_count",     4,      form::dec},
    {944, "pfc_wd_ext_ptr",          4,      form::location},
};
inline constexpr layout port_info{"port_info", 948, port_info_members};

// clang-format on
}
