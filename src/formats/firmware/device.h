// Describes the structure hw_device_info, in which the firmware keeps the state of the complete adapter.
#pragma once
#include "formats/firmware/functions.h"
#include "formats/firmware/history.h"
#include "formats/firmware/ports.h"
#include "formats/firmware/queues.h"
#include "formats/firmware/state.h"
#include "formats/firmware/wake_on_lan.h"

namespace firmware {
// clang-format off

inline constexpr const char* vco_capabilities = "CAP_10G(0:0) CAP_25G(1:1)";

inline constexpr member hw_device_info_members[] = {
    {    0, "actual_size",                 4,        form::dec},
    {    4, "rst_on_pcie_intr",            1,        form::hex, {
        .groups = "TANG(0:0) APE(1:1) KONG(2:2) BONO(3:3) RODOD(4:4)"}},
    {    5, "rst_asap",                    1,        form::hex, {
        .groups = "TANG(0:0) APE(1:1) KONG(2:2) BONO(3:3) RODOD(4:4) ALL(5:5)"}},
    {    6, "rst_on_power",                1,        form::hex, {.groups = "ALL(0:0)"}},
    {    7, "bd_stall_timeout_cnt",        1,        form::dec},
    {    8, "vnics",                       {hw_resource_owner, 512}, form::table},
    { 1032, "vnics_cos",                   {2, 512}, form::hex},
    { 2056, "stats_contexts",              {hw_resource_owner, 472}, form::table},
    { 3000, "tx_rings",                    {hw_resource_owner, 340}, form::table},
    { 3680, "rx_rings",                    {hw_resource_owner, 484}, form::table},
    { 4648, "cmpl_rings",                  {hw_resource_owner, 604}, form::table},
    { 5856, "ring_groups",                 {hw_resource_owner, 340}, form::table},
    { 6536, "rss_cos_lb_context",          {hw_resource_owner, 160}, form::table},
    { 6856, "ring_group_rx_ring",          {2, 340}, form::hex, {.elements = filter::used_ring}},
    { 7536, "ring_group_aggr_ring",        {2, 340}, form::hex, {.elements = filter::used_ring}},
    { 8216, "ring_group_cmpl_ring",        {2, 340}, form::hex, {.elements = filter::used_ring}},
    { 8896, "dflt_cos_prec_order",         1,        form::hex, {
        .names = "0x1B=FACTORY_SETTING",
        .groups = "DEFAULT(1:0){0=HIGHEST 1=2ND_HIGHEST 2=2ND_LOWEST 3=LOWEST} "
                  "TUNNEL(3:2){0=HIGHEST 1=2ND_HIGHEST 2=2ND_LOWEST 3=LOWEST} "
                  "L3(5:4){0=HIGHEST 1=2ND_HIGHEST 2=2ND_LOWEST 3=LOWEST}\n"
                  "L2(7:6){0=HIGHEST 1=2ND_HIGHEST 2=2ND_LOWEST 3=LOWEST}"}},
    { 8897, "chip_metal",                  1,        form::dec},
    { 8898, "phy_port_cnt",                1,        form::dec, {.bounds = {1, 2}}},
    { 8899, "flr_cnt",                     1,        form::dec},
    { 8900, "cfg_ptr",                     4,        form::location},
    { 8904, "func_cfgs",                   {4, 16},  form::location},
    { 8968, "port_cfgs",                   {4, 2},   form::location},
    { 8976, "hcapi_rm_cfg",                4,        form::location},
    { 8980, "flags",                       4,        form::hex, {
        .groups = "DISABLE_GRE_VERSION_CHECK(0:0) DISABLE_VXLAN_CHECKS(1:1) CFA_BYPASS_ACTION(2:2)\n"
                  "CFG_PRESENT(3:3) EXPROM_PRESENT(4:4) VPD_PRESENT(5:5) APE_READY(6:6)\n"
                  "BONO_READY(7:7) KONG_READY(8:8) VPD_DONE(9:9) ALL_PORT_SF_MODE(10:10)\n"
                  "CFA_64_BIT_FLOW_HANDLE(11:11) ADV_FLOW_CNTR(12:12) ADV_FLOW_MGNT(13:13)\n"
                  "OOB_INIT_DONE(14:14) PHYHUB_RDY(15:15) PERST_ASSERTED(16:16) RXP_FIFO_ERR(17:17)\n"
                  "STAT_DMA_ERR(18:18) FUNCTION_PAIRING_ENABLED(19:19) INCOMPAT_SPEED_MODE(20:20)\n"
                  "MULTI_HOST(21:21) NPAR_ALLOWED(22:22) WOL_SUPPORTED(23:23) ROCE_SUPPORTED(24:24)\n"
                  "IGNORE_ARI(25:25) STD_RING_MODE(26:26) CFA_EEM_SUPPORTED(27:27) PHY_NEED_WAIT(28:28)\n"
                  "PME_CAPABILITY(29:29) RECOVERY_MODE(30:30) HCAPI_RM_CFG_PRESENT(31:31)"}},
    { 8984, "vpd_addr",                    4,        form::nvram_offset},
    { 8988, "exprom_addr",                 4,        form::nvram_offset},
    { 8992, "port_data",                   {port_info, 2}, form::list},
    {10888, "pf_data",                     {pf_info, 16}, form::list},
    {17416, "vf_data",                     4,        form::location},
    {17420, "chnl_data",                   {4, 256}, form::hex, {
        .groups = "VF(10:0) PF(14:11) VF_VALID(15:15) LAST_SEQ(28:16) HOST(31:29){0=SINGLE_HOST 1=PAXC 2=EP0 3=EP1 "
                  "4=EP2 5=EP3 6=IPC}",
        .elements = filter::used_channel}},
    {18444, "afm_nvm_data",                4,        form::location},
    {18448, "afm_flags",                   4,        form::hex, {
        .groups = "VNIC_OWNERSHIP_SUPPORTED(0:0) BYPASS_PROFILER_CFA(1:1) BYPASS_ACTION_CFA(2:2)"}},
    {18452, "async_cmpl_pf",               {2, 16},  form::hex, {.elements = filter::used_completion_ring}},
    {18484, "async_cmpl_vf",               {2, 128}, form::hex, {.elements = filter::used_completion_ring}},
    {18740, "vxlan_udp_port_usage_cnt",    2,        form::dec},
    {18742, "geneve_udp_port_usage_cnt",   2,        form::dec},
    {18744, "hdma_wr_hist",                {hdma_wr_hist_entry, 10}, form::table},
    {18944, "hdma_wr_hist_current_index",  1,        form::dec},
    {18946, "wol_cnt",                     1,        form::dec},
    {18947, "nvm_wr_in_progress",          1,        form::dec},
    {18948, "board_deviation_setting",     1,        form::dec},
    {18949, "max_rx_ring_per_host",        1,        form::dec, {.only_if = {"max_rx_ring_per_host"}}},
    {18950, "stored_autodetect_state",     1,        form::hexdec},
    {18951, "link_flags",                  1,        form::hex, {.groups = "NO_LINK_FLAP(0:0)"}},
    {18952, "stats_contexts_update_tbl",   {hw_stat_ctx_update_tbl_en, 472}, form::table},
    {24616, "drv_register_cnt",            1,        form::dec},
    {24617, "active_10_25_link_cnt",       1,        form::dec},
    {24618, "last_valid_vco",              {1, 2},   form::hex, {.groups = vco_capabilities}},
    {24620, "current_valid_vco",           {1, 2},   form::hex, {.groups = vco_capabilities}},
    {24622, "",                            2,        form::hole},
    {24624, "phy_init_time",               4,        form::hex},
    {24628, "auto_detect_state_ptr",       4,        form::location},
    {24632, "auto_detect_time",            4,        form::hex},
    {24636, "auto_detect_state",           1,        form::hex},
    {24637, "pfs_cnt",                     1,        form::dec},
    {24638, "fb_ac_cycle_pending",         2,        form::hex, {.groups = each_function}},
    {24640, "bc_nvm_access_ctrl",          nvm_access_ctrl, form::structure},
    {24656, "npar_st",                     4,        form::dec, {
        .groups = "SVIF_PF_BITS(2:0){0=NO_NPAR 2=UP_TO_4 3=UP_TO_8 4=UP_TO_16}"}},
    {24660, "mhb_data_ptr",                4,        form::location},
    {24664, "wol",                         wol_info, form::structure},
    {29084, "cos_info",                    cos_queue_cfg, form::structure},
    {30168, "update_item_owner_fid",       2,        form::hexdec},
    {30170, "auto_detect_timeout",         2,        form::hex},
    {30172, "custom_tunnel_cfg_info",      {custom_tunnel_cfg_info, 2}, form::list},
    {30188, "rr_pm_state",                 {1, 484}, form::hex},
    {30672, "rr_pm_prod",                  {1, 484}, form::hex},
    {31156, "rr_pm_admin_config",          {1, 61},  form::hex},
    {31217, "",                            3,        form::hole},
    {31220, "flags2",                      4,        form::hex, {
        .groups = "FLEXIBLE_TX_RING_MODE(0:0) RESET_SOC_UPON_ELR(1:1) ADMIN_PF_SUPPORTED(2:2)\n"
                  "IN_VMAIN(3:3) DEVICE_SECURE_MODE(4:4) PAUSE_MONITOR_DISABLE(5:5)\n"
                  "CUSTOM_LPBK_TUNNEL_HDR_ENABLED(6:6) NVM_CFG_UPDATED(7:7) HOT_RESET_PROGRESS(8:8)\n"
                  "CRASH_DUMP_ENABLED(9:9) LIVE_FW_UPGRADE_ENABLED(10:10) ADAPTER_ERROR_RECOVERY_ENABLED(11:11)\n"
                  "MASTER_FUNC_SELECTED(12:12) CRISS_CROSS_PERF_CFG_ENABLED(13:13) "
                  "HIGH_AVAILABILITY_ENABLED(14:14)\n"
                  "L2_EM_FILTER_ENABLED(15:15) COS_CLASSIFICATION_ENABLED(16:16) PATHRIX_ENABLED(17:17)\n"
                  "QOS_CFG_UPDATED(18:18) HIDE_PORT_CAPABLE(19:19) VLAN_ACCEL_RX_DISABLED(20:20)\n"
                  "REINIT_UPON_DEASSERT(21:21) VLAN_ACCEL_TX_DISABLED(22:22) ECN_ENABLED(23:23)\n"
                  "ERROR_INJECTION_CAPABILITY(24:24) ROCE_OPTIMIZED_TRANSMIT_ENABLED(25:25)\n"
                  "DISABLE_NVGRE_RX(26:26) DISABLE_NVGRE_TX(27:27) NO_NVM_SPACE(28:28)\n"
                  "ENABLE_ROCE_TX_RING_PAIR(29:29) ROCE_V1_ENABLED(30:30) CRASH_DUMP_TO_HOST_DDR_ENABLED(31:31)"}},
    {31224, "resource_mgr",                {resmgr_dynamic_resource, 8}, form::list},
    {41592, "resmgr_pf_cfg",               {resmgr_pf_cfg, 16}, form::table},
    {41816, "pfc_check_time",              1,        form::hex},
    {41817, "pfc_reenable_time",           1,        form::hex},
    {41818, "tunnel_dst_port_val",         2,        form::hexdec},
    {41820, "tunnel_redirect_fid",         {2, 2},   form::hex},
    {41824, "i2c_data",                    {i2c_ctx, 5}, form::list},
    {41964, "global_outer_rss_hash_mode",  1,        form::hexdec},
    {41968, "upar_data",                   {4, 2},   form::hex},
    {41976, "vxlan_port",                  2,        form::hexdec},
    {41978, "nvm_cfg_ver",                 {1, 3},   form::hex},
    {41981, "nvm_pkg_ver",                 {1, 16},  form::text},
    {41997, "",                            1,        form::hole},
    {41998, "pm_concern_tmr_ms",           2,        form::dec},
    {42000, "pm_notified_tmr_ms",          2,        form::dec},
    {42002, "gre_tunnel_redirect_fid",     {2, 2},   form::hex},
    {42006, "vxlan_tunnel_redirect_fid",   {2, 2},   form::hex},
    {42010, "eem_flush_cmpl_msk",          2,        form::hexdec},
    {42012, "master_func_id",              2,        form::hexdec},
    {42014, "",                            2,        form::hole},
    {42016, "bspd_cfg_ptr",                4,        form::location},
    {42020, "network_port_cnt",            1,        form::dec, {.bounds = {1, 2}}},
    {42021, "",                            3,        form::hole},
    {42024, "dbg_data",                    4,        form::location},
    {42028, "pcie_relaxed_ordering_cfg",   1,        form::hexdec, {.names = "0=DISABLED 1=ENABLED 2=AUTO"}},
    {42029, "nvm_pkg_ts",                  {1, 32},  form::text},
    {42061, "",                            1,        form::hole},
    {42062, "vpd_len",                     2,        form::hexdec},
    {42064, "exprom_len",                  2,        form::hexdec},
    {42066, "tunnel_redirect_pending_req", {1, 2},   form::hex, {
        .groups = "TUNNEL_REDIRECT_VXLANV4(0:0) TUNNEL_REDIRECT_VXLAN(1:1) TUNNEL_REDIRECT_IPGRE(2:2)"}},
    {42068, "last_reset",                  1,        form::hexdec, {.names = "0=COLD 1=WARM 2=HOT 3=RECOVERY"}},
    {42069, "",                            3,        form::hole},
    {42072, "security_cfg_ptr",            4,        form::location},
    {42076, "mbuf_leak_sm_ctx",            mbuf_leak_ctx, form::structure},
    {42088, "rxp_flush_in_progress",       2,        form::hexdec},
    {42090, "tx_queue_flush_in_progress",  2,        form::hexdec},
    {42092, "hot_rst_time",                4,        form::hexdec},
    {42096, "hot_rst_max_time",            4,        form::hexdec},
    {42100, "flags3",                      4,        form::hex, {
        .groups = "HOT_RESET_FATAL_EVENT(0:0) MULTI_ROOT(1:1) QUEUE_BY_PORT(2:2)\n"
                  "PCIE_REINIT_ASSERT(3:3) CTRL_52485_EVENT(4:4) PHC_MASTER_SELECTED(5:5)\n"
                  "PORT_DIAG_IN_PROGRESS(6:6) SRIOV_ENABLED(7:7) PHC_SECONDARY_SELECTED(8:8)\n"
                  "NPAR_1_2_ALLOWED(9:9) CHDMP_THERMAL_SHUT(10:10)"}},
    {42104, "tx_pipeline_sm_ctx",          tx_pipeline_ctx, form::structure},
    {42112, "rx_pipeline_sm_ctx",          rx_pipeline_ctx, form::structure},
    {42120, "hdma_state_ptr",              4,        form::location},
    {42124, "nvm_read_skip_cnt",           1,        form::dec},
    {42128, "hwrm_timeout",                hwrm_timeout_info, form::structure},
};
inline constexpr layout hw_device_info{"hw_device_info", 42168, hw_device_info_members};

// clang-format on
}
