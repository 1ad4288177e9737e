// Describes smaller structures of the firmware: resources and their owners, I2C transfers, access to the NVRAM, and
// supervision of the transmit and receive pipelines.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr const char* pipeline_states =
    "0=IDLE 1=CHECK_INITIATED 2=FAIL_CONFIRMED 3=IGNORED 4=FINISHED 5=DISABLED";

inline constexpr member hw_resource_owner_members[] = {
    {0, "pool_idx", 1, form::number},
    {1, "flags",    1, form::hexdec, {
        .groups = "ALLOCATED(0:0) DEFAULT(1:1) LEGACY(2:2) ROCE(3:3) PRERESERVED(4:4)\n"
                  "RXMASKSET(5:5) BD_STALL(6:6) AGGR_RING_ERROR(7:7)"}},
};
inline constexpr layout hw_resource_owner{"hw_resource_owner", 2, hw_resource_owner_members, {
    .key = {.members = "flags", .mask = 1 << 0, .or_from_depth = 98},
    .columns = {"idx        ALLOCATED(0:0) DEFAULT(1:1) LEGACY(2:2) ROCE(3:3)  PRERESERVED(4:4) RXMASKSET(5:5) "
                "BD_STALL(6:6) AGGR_RING_ERROR(7:7) ",
                " 0x%-11x%d %-15d%-13d%-12d%-11d%-17d%-15d%-14d%-21d\n", 129}}};

inline constexpr member hw_stat_ctx_update_tbl_en_members[] = {
    {0, "stats_dma_addr", {4, 2}, form::host_address},
    {8, "update_period",  1,      form::hexdec, {.names = "0=UNUSED 1=250 2=500 3=750 4=1000"}},
    {9, "",               3,      form::hole},
};
inline constexpr layout hw_stat_ctx_update_tbl_en{"hw_stat_ctx_update_tbl_en", 12, hw_stat_ctx_update_tbl_en_members, {
    .key = {"update_period"},
    .columns = {"idx            stats_dma_addr     update_period @",
                " 0x%-11x%s  %-6s       \n", 48}}};

inline constexpr member i2c_ctx_members[] = {
    { 0, "regs",               4, form::hex},
    { 4, "busy_msec",          4, form::dec},
    { 8, "mstr_remain_rd_len", 2, form::dec},
    {10, "mstr_remain_wr_len", 2, form::dec},
    {12, "mstr_status",        1, form::hex, {
        .names = "0=SUCCESS 1=ERR_INSTANCE 2=ERR_LEN 3=ERR_NULL_BUF 4=BUSY 5=WR_ERR 6=RD_ERR"}},
    {13, "speed",              1, form::hex, {.names = "0=100_KHZ 1=400_KHZ"}},
    {14, "rd_next",            1, form::hex},
    {15, "instance",           1, form::hex, {.names = "0=CPU_I2C0 1=CPU_I2C1 2=CPU_I2C2 3=SOC_SMB0 4=SOC_SMB1 5=MAX"}},
    {16, "usage",              1, form::hex, {.names = "0=UNUSED 1=OPTICAL_MODULE 2=NCSI_SMBUS 3=EXT_DEVICE 4=MAX"}},
    {17, "",                   3, form::hole},
    {20, "mstr_rd_ptr",        4, form::location},
    {24, "mstr_wr_ptr",        4, form::location},
};
inline constexpr layout i2c_ctx{"i2c_ctx", 28, i2c_ctx_members, {.key = {"regs"}}};

inline constexpr member mbuf_leak_ctx_members[] = {
    { 0, "state",             1, form::hexdec, {
        .names = "0=IDLE 1=INIT_IN_PROGRESS 2=INITIATED 3=CONFIRMED 4=IGNORED 5=FINISHED"}},
    { 1, "next_cos_idx",      1, form::hexdec},
    { 2, "flush_timeout_cnt", 2, form::dec},
    { 4, "last_rx_pkt_cnt",   4, form::dec},
    { 8, "threshold",         2, form::dec},
    {10, "id_leak_cnt",       2, form::dec},
};
inline constexpr layout mbuf_leak_ctx{"mbuf_leak_ctx", 12, mbuf_leak_ctx_members};

inline constexpr member nvm_access_ctrl_members[] = {
    { 1, "nv_pageprog_mode",   1, form::dec, {.names = "0=SPP 1=DPP 2=QPP 3=QPP_32"}},
    { 2, "nv_erase_mode",      1, form::dec, {.names = "0=SECTOR 1=BLOCK 2=CHIP"}},
    { 3, "nv_read_mode",       1, form::dec, {
        .names = "0=SINGLE_OUTPUT_READ 1=SINGLE_OUTPUT_FAST_READ 2=DUAL_OUTPUT_FAST_READ 3=QUAD_OUTPUT_FAST_READ "
                 "4=DUAL_IO_FAST_READ 5=QUAD_IO_FAST_READ"}},
    { 4, "nvm_size",           4, form::hex, {
        .names = "0x100000=1M 0x200000=2M 0x400000=4M 0x800000=8M 0x1000000=16M 0x2000000=32M"}},
    { 8, "nvm_reserved_start", 4, form::hex},
    {12, "nv_device_handle",   4, form::location},
};
inline constexpr layout nvm_access_ctrl{"nvm_access_ctrl", 16, nvm_access_ctrl_members};

inline constexpr member rx_pipeline_ctx_members[] = {
    {0, "state",           1, form::hexdec, {.names = pipeline_states}},
    {2, "counter",         2, form::dec},
    {4, "last_rx_pkt_cnt", 4, form::dec},
};
inline constexpr layout rx_pipeline_ctx{"rx_pipeline_ctx", 8, rx_pipeline_ctx_members};

inline constexpr member tx_pipeline_ctx_members[] = {
    {0, "state",     1, form::hexdec, {.names = pipeline_states}},
    {1, "cur_cos",   1, form::dec},
    {2, "cur_port",  1, form::dec},
    {3, "flags",     1, form::dec, {
        .groups = "START_FLUSH_ERR(0:0) FLUSH_TIMEOUT(1:1) PFC_PURGE_FLUSH_WARN(2:2)\n"
                  "PAUSE_PURGE_FLUSH_WARN(3:3)"}},
    {4, "counter",   2, form::dec},
    {6, "purge_cnt", 2, form::dec},
};
inline constexpr layout tx_pipeline_ctx{"tx_pipeline_ctx", 8, tx_pipeline_ctx_members};

inline constexpr member resmgr_resource_pool_members[] = {
    {0, "min",               2, form::dec},
    {2, "max",               2, form::dec},
    {4, "current_size",      2, form::dec},
    {6, "current_available", 2, form::dec},
};
inline constexpr layout resmgr_resource_pool{"resmgr_resource_pool", 8, resmgr_resource_pool_members, {
    .key = {"min max"},
    .columns = {"idx            min        max     current_size  current_available ",
                " 0x%-11x%-11u%-11u%-13u%-18u\n", 66}}};

inline constexpr member resmgr_dynamic_resource_members[] = {
    {   0, "pool",           {resmgr_resource_pool, 161}, form::table},
    {1288, "resources",      4, form::location},
    {1292, "last_alloc_fid", 2, form::hexdec},
    {1294, "last_alloc_idx", 2, form::hexdec},
};
inline constexpr layout resmgr_dynamic_resource{"resmgr_dynamic_resource", 1296, resmgr_dynamic_resource_members};

inline constexpr member resmgr_pf_cfg_members[] = {
    { 0, "dynamic_min",             2, form::hexdec},
    { 2, "dynamic_max",             2, form::hexdec},
    { 4, "roce_max",                2, form::hexdec},
    { 6, "vf_reservation_strategy", 2, form::hexdec},
    { 8, "msix_max",                2, form::hexdec},
    {10, "cmpl_ring_max",           2, form::hexdec},
    {12, "flags",                   1, form::hex, {.groups = "NVM_MSIX_TABLE_VALID(0:0)"}},
    {13, "",                        1, form::hole},
};
inline constexpr layout resmgr_pf_cfg{"resmgr_pf_cfg", 14, resmgr_pf_cfg_members, {
    .key = {"dynamic_min dynamic_max"},
    .columns = {"idx         dynamic_min  dynamic_max  roce_max  vf_reservation_strategy  msix_max  cmpl_ring_max "
                "NVM_MSIX_TABLE_VALID(0:0) @",
                " 0x%-11x%-12u%-12u%-11u%-24u%-11u%-14u%-26d\n", 125}}};

// clang-format on
}
