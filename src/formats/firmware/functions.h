// Describes the structures in which the firmware keeps the state of each physical and virtual PCI function.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member func_info_members[] = {
    { 0, "fid",                    2,      form::hex},
    { 2, "os_type",                1,      form::hex, {
        .names = "0x00=UNKNOWN 0x01=OTHER 0x0E=MSDOS 0x12=WINDOWS 0x1D=SOLARIS 0x24=LINUX 0x2A=FREEBSD 0x68=ESXI "
                 "0x73=WIN8_64 0x74=WIN2012R2 0xFE=UEFI 0xFF=INVALID"}},
    { 3, "flr_count",              1,      form::dec},
    { 4, "drv_ver_maj",            2,      form::dec},
    { 6, "drv_ver_min",            2,      form::dec},
    { 8, "drv_ver_upd",            2,      form::dec},
    {10, "drv_ver_patch",          2,      form::dec},
    {12, "keep_alive_ms",          4,      form::dec},
    {16, "bmc_provided_mac_addr",  {1, 6}, form::mac},
    {22, "flags",                  2,      form::hexdec, {
        .groups = "DRV_RGTR(0:0) IF_STATE_UP(1:1) BMC_PROVIDED_MAC_VALID(2:2) ROCE_ENABLE(3:3)\n"
                  "PF_PROVIDED_MAC_VALID(4:4) CURRENT_MAC_SELECTED(6:5){0=PERMANENT 1=BMC_PROVIDED_MAC "
                  "2=HOST_PROVIDED_MAC}\n"
                  "HOT_RESET_CAPABLE(7:7) ERROR_RECOVERY_CAPABLE(8:8) MASTER_CAPABLE(9:9)\n"
                  "RSS_STRICT_HASH_TYPE_CAPABLE(10:10)"}},
    {24, "max_l2_ctxs",            2,      form::dec},
    {26, "type",                   1,      form::hex, {
        .names = "0=RESERVED 1=BACKING_STORE_PROXY 2=L2 3=VEE_NET 4=NVME 5=VMXNET3 6=VEE_BLK"}},
    {27, "port_idx",               1,      form::dec, {.bounds = {0, 1}}},
    {28, "mtu",                    2,      form::dec},
    {30, "mru",                    2,      form::dec},
    {32, "host_provided_mac_addr", {1, 6}, form::mac},
    {38, "max_mtu_configured",     2,      form::dec},
    {40, "ctag_vid_pcp",           2,      form::hex},
    {42, "ctag_tpid",              2,      form::hex},
    {44, "stag_vid_pcp",           2,      form::hex},
    {46, "stag_tpid",              2,      form::hex},
};
inline constexpr layout func_info{"func_info", 48, func_info_members};

inline constexpr member host_addr_members[] = {
    {0, "lo", 4, form::hex},
    {4, "hi", 4, form::hex},
};
inline constexpr layout host_addr{"host_addr", 8, host_addr_members, {
    .columns = {"idx            lo        hi    ",
                " 0x%-11x0x%-11x0x%-11x\n", 33}}};

inline constexpr member pf_vf_buf_info_members[] = {
    {0, "num_pages",   2, form::dec, {.bounds = {1, 4}}},
    {2, "vf_per_page", 2, form::dec},
    {4, "page_addr",   {host_addr, 4}, form::table},
};
inline constexpr layout pf_vf_buf_info{"pf_vf_buf_info", 36, pf_vf_buf_info_members};

inline constexpr member ncsi_pf_stat_members[] = {
    { 0, "l2_tx_uni_pkt", 8, form::dec},
    { 8, "l2_rx_uni_pkt", 8, form::dec},
    {16, "rdma_tx_pkt",   8, form::dec},
    {24, "rdma_rx_pkt",   8, form::dec},
    {32, "rdma_tx_bytes", 8, form::dec},
    {40, "rdma_rx_bytes", 8, form::dec},
};
inline constexpr layout ncsi_pf_stat{"ncsi_pf_stat", 48, ncsi_pf_stat_members};

inline constexpr member custom_tunnel_cfg_info_members[] = {
    {0, "tunnel_type",         1, form::hex},
    {1, "flags",               1, form::hex, {.groups = "RESEND_IPC_TO_KONG_REQ(0:0) RESEND_IPC_TO_KONG_DONE(1:1)"}},
    {4, "tunnel_dst_port_val", 2, form::hex},
    {6, "usage_cnt",           2, form::hex},
};
inline constexpr layout custom_tunnel_cfg_info{"custom_tunnel_cfg_info", 8, custom_tunnel_cfg_info_members};

inline constexpr member pf_info_members[] = {
    {  0, "actual_size",                 2,      form::dec},
    {  2, "flags",                       2,      form::hex, {
        .groups = "ERR_BUF_VALID(0:0) CFG_PRESENT(1:1) OUTER_RSS_COMPATIBILITY_MODE(2:2)\n"
                  "PREBOOT_MODE(3:3) ADMIN_MODE(4:4) FLOW_CONTROL_DISABLE(5:5) HIDDEN(6:6)\n"
                  "BD_STALL_MODE(7:7) PATHRIX_ENABLE(8:8) EXPROM_ENABLED(9:9) PROXY_ENABLED(10:10)\n"
                  "QUAR_TX_BEFORE_FLR(11:11) DISABLE_RDMA_SRIOV(12:12) PF_MAX_BW_IN_PERCENT(13:13)\n"
                  "PF_MIN_BW_IN_PERCENT(14:14)"}},
    {  4, "func",                        func_info, form::structure},
    { 52, "hwrm_ver_maj",                1,      form::dec},
    { 53, "hwrm_ver_min",                1,      form::dec},
    { 54, "hwrm_ver_upd",                1,      form::dec},
    { 55, "logical_link_mode",           1,      form::hex, {.names = "0=AUTO 1=ENABLED 2=DISABLED"}},
    { 56, "starting_vf_fid",             2,      form::hex},
    { 58, "vf_cnt",                      2,      form::dec},
    { 60, "pfvf_buf",                    pf_vf_buf_info, form::structure},
    { 96, "vf_l2_db_size",               2,      form::hexdec},
    { 98, "dev_id",                      2,      form::hexdec},
    {100, "vf_cmd_list",                 {4, 8}, form::request_set},
    {132, "err_buf_addr",                8,      form::host_address},
    {140, "npar_max_bw",                 4,      form::hex},
    {144, "npar_min_bw",                 4,      form::hex},
    {148, "pf_max_bw",                   4,      form::dec},
    {152, "pf_min_bw",                   4,      form::dec},
    {156, "npar_dflt_vlan",              2,      form::hex},
    {158, "npar_dflt_pri",               1,      form::hex},
    {159, "npar_flags",                  1,      form::hex, {
        .groups = "MAX_BW_IN_PERCENT(0:0) MIN_BW_IN_PERCENT(1:1) VLAN_VALID(2:2)\n"
                  "PRI_VALID(3:3) STAG_TPID_VALID(4:4) PARTITION_FORCED_DOWN(5:5)"}},
    {160, "permanent_mac_addr",          {1, 6}, form::mac},
    {166, "mhb_host",                    1,      form::dec, {.names = "0=SINGLE_HOST 1=PAXC 2=EP0 3=EP1 4=EP2 5=EP3"}},
    {167, "mhb_host_idx",                1,      form::hex, {
        .names = "0=PAXC 1=EP0 2=EP1 3=EP2 4=EP3", .only_if = {"mhb_host"}}},
    {168, "async_rgtr_mask",             {4, 8}, form::event_set},
    {200, "zqlib_saved_async_rgtr_mask", {4, 8}, form::event_set},
    {232, "ncsi_stat",                   ncsi_pf_stat, form::structure},
    {280, "ncsi_stat_backup",            ncsi_pf_stat, form::structure},
    {328, "num_rx_vlan",                 2,      form::hex},
    {330, "rx_vlan_tbl_idx",             2,      form::hex},
    {332, "custom_tunnel_cfg_info",      {custom_tunnel_cfg_info, 2}, form::list},
    {348, "func_cfg_flags",              4,      form::hex, {
        .groups = "TX_RINGS(0:0) RX_RINGS(1:1) CMPL_RINGS(2:2) RSSCOS_CTX(3:3)\n"
                  "STAT_CTX(4:4) HW_RING_GRPS(5:5) VNICS(6:6) L2_CTX(7:7) NQS(8:8)\n"
                  "FUNC_CFG_ADOPTED(9:9) FUNC_CFG_FOSTER_PF(10:10) FUNC_CFG_NEW_RM(11:11)\n"
                  "NVM_CFG_UPDATED(12:12) DYNAMIC_TX_RING(13:13) PREBOOT_LEGACY_L2_RINGS(14:14)\n"
                  "ZQLIB_ADOPTED_PF(15:15) L2_PUSH_ENABLE(16:16)"}},
    {352, "foster_pfs",                  4,      form::hex},
    {356, "adopted_vfs",                 {4, 4}, form::hex},
    {372, "pcie_ctx_hw_stats_info",      4,      form::location},
    {376, "p2l_fid_map",                 2,      form::hexdec},
    {378, "dflt_roce_vnic_id",           2,      form::dec},
    {380, "flow_cfg_flags",              1,      form::hex, {
        .groups = "BCAST_MCAST_DISABLE(0:0) NTUPLE_DISABLE(1:1) UNTAGGED_VLAN_SUPPORT_ENABLE(2:2)"}},
    {381, "static_pair_cfg_type",        1,      form::hex, {
        .groups = "PF_PAIR_ENABLE(0:0) REP2FN_PAIR_ENABLE(1:1) VF2FN_PAIR_ENABLE(2:2)"}},
    {382, "static_pair_flow_control",    1,      form::hex, {.groups = "FC_ENABLED(0:0)"}},
    {383, "peer_pf_idx",                 1,      form::hexdec},
    {384, "roce_grp_id",                 1,      form::hexdec, {
        .names = "0=0 1=1 2=2 3=3 4=4 5=5 6=6 7=7 8=8 9=9 10=10 11=11 12=12 13=13 14=14 15=15 0xFF=UNUSED"}},
    {386, "l2_db_size",                  2,      form::hexdec},
    {388, "drv_trace_ptr",               4,      form::location},
    {392, "msix_vectors_per_vf",         4,      form::hexdec},
    {396, "foster_privileges",           2,      form::hexdec},
};
inline constexpr layout pf_info{"pf_info", 408, pf_info_members, {.key = {"flags", 1 << 1}}};

inline constexpr member vf_info_members[] = {
    { 0, "func",                   func_info, form::structure},
    {48, "flags",                  2,      form::hex, {
        .groups = "VALID(0:0) SRC_MAC_CHECK(1:1) STAT_NO_AUTO_CLEAR(2:2) DEFER_RESC_CFG(3:3)\n"
                  "OUTER_RSS_COMPATIBILITY_MODE(4:4) BW_SCALING(5:5) VF_RES_CHANGE(6:6)\n"
                  "TRUSTED_VF(7:7) L2_PUSH_ENABLE(8:8) MAX_BW_IN_PERCENT(9:9) MIN_BW_IN_PERCENT(10:10)"}},
    {50, "parent",                 1,      form::hex},
    {51, "",                       1,      form::hole},
    {52, "dflt_vlan",              2,      form::hex},
    {54, "tpid",                   2,      form::hex},
    {56, "max_bw",                 4,      form::dec},
    {60, "min_bw",                 4,      form::dec},
    {64, "dflt_ip_addr",           {2, 8}, form::ipv6},
    {80, "async_rgtr_mask",        1,      form::hex, {
        .groups = "LINK_STATUS(0:0) DCB_CFG(1:1) VNIC_CHANGE(2:2) RING_MONITOR_MSG(3:3)"}},
    {81, "vlan_antispoof_mode",    1,      form::hex},
    {82, "num_rx_vlan",            2,      form::hex},
    {84, "rx_vlan_tbl_idx",        2,      form::hex},
    {86, "num_antispoof_vlan",     2,      form::hex},
    {88, "antispoof_vlan_tbl_idx", 2,      form::hex},
    {90, "dflt_vnic_id",           2,      form::hex},
    {92, "bw_scaling_factor",      1,      form::hex},
    {94, "dflt_roce_vnic_id",      2,      form::dec},
    {96, "admin_link_state",       1,      form::hex, {.names = "0=AUTO 1=DOWN 2=UP"}},
};
inline constexpr layout vf_info{"vf_info", 100, vf_info_members, {.key = {"flags", 1 << 0}}};

// clang-format on
}
