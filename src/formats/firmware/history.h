// Describes the histories that the firmware keeps of its events, its errors, its NVRAM writes and its slow requests.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member async_event_entry_members[] = {
    { 0, "time_stamp", 4, form::timestamp},
    { 4, "dest",       2, form::target},
    { 6, "",           2, form::hole},
    { 8, "event_info", 4, form::event},
    {12, "cmpl_ring",  2, form::ring},
    {14, "",           2, form::hole},
};
inline constexpr layout async_event_entry{"async_event_entry", 16, async_event_entry_members, {
    .key = {"time_stamp"},
    .columns = {"idx            time_stamp    FID(13:0)  PORT(15:14) @ID(7:0)    DATA(31:8)      cmpl_ring     @",
                " 0x%-11x%s %s %s %s \n", 94}}};

inline constexpr member non_fatal_err_hist_entry_members[] = {
    {0, "func_id",    2, form::hexdec, {.groups = "PF_IDX(3:0) VF_IDX(14:4) VF_VALID(15:15)"}},
    {2, "type",       1, form::hexdec, {
        .names = "0=UNUSED 1=PXP 2=POISON_TLP 3=RE_PLC 4=BDERBD 5=BDETBD 6=CAG_PHY2LOGIC_ERR 7=CMPL_RING_OVFL"}},
    {3, "",           1, form::hole},
    {4, "time_stamp", 4, form::timestamp},
    {8, "opaque",     4, form::timestamp},
};
inline constexpr layout non_fatal_err_hist_entry{"non_fatal_err_hist_entry", 12, non_fatal_err_hist_entry_members, {
    .key = {"time_stamp"},
    .columns = {"idx        PF_IDX(3:0) VF_IDX(14:4) VF_VALID(15:15)    type   @    time_stamp          opaque"
                "      ",
                " 0x%-11x%-12d%-13d%-16d %-17s%s %s \n", 101}}};

inline constexpr member nvm_wr_hist_entry_members[] = {
    {0, "seq",      1, form::hexdec},
    {1, "dir_type", 1, form::hexdec, {
        .names = "0x00=UNUSED 0x01=PKG_LOG 0x03=RODOD_PATCH 0x04=BOOTCODE 0x05=VPD 0x06=EXP_ROM_QBA 0x07=AVS "
                 "0x08=PCIE 0x09=PORT_MACRO 0x0A=APE_FW 0x0B=APE_PATCH 0x0C=KONG_FW 0x0D=KONG_PATCH 0x0E=BONO_FW "
                 "0x0F=BONO_PATCH 0x10=TANG_FW 0x11=TANG_PATCH 0x12=BOOTCODE_2 0x13=QCM 0x14=PCI_CFG "
                 "0x15=QSCF_UCODE 0x16=ISCSI_BOOT 0x18=ISCSI_BOOT_IPV6 0x19=ISCSI_BOOT_IPV4N6 0x1A=ISCSI_BOOT_CFG6 "
                 "0x1B=EXT_PHY 0x1C=MODULES_PN 0x28=SHARED_CFG 0x29=PORT_CFG 0x2A=FUNC_CFG 0x30=MGMT_CFG "
                 "0x31=MGMT_DATA 0x32=MGMT_WEB_DATA 0x33=MGMT_WEB_META 0x34=MGMT_EVENT_LOG 0x35=MGMT_AUDIT_LOG "
                 "0x4C=HCAPI_RM_CFG 0x4D=SECURITY_CFG"}},
    {2, "len",      2, form::dma_length},
    {4, "dest",     4, form::hex},
};
inline constexpr layout nvm_wr_hist_entry{"nvm_wr_hist_entry", 8, nvm_wr_hist_entry_members, {
    .key = {"len"},
    .columns = {"idx            seq     dir_type         len           dest   ",
                " 0x%-11x%-11u %-17s%s 0x%-11x\n", 63}}};

inline constexpr member hdma_wr_hist_entry_members[] = {
    { 0, "seq",        1,      form::hexdec},
    { 1, "caller_fid", 1,      form::hexdec},
    { 2, "len",        2,      form::dma_length},
    { 4, "line_num",   4,      form::hexdec},
    { 8, "src",        4,      form::hex},
    {12, "hdma_addr",  {4, 2}, form::host_address},
};
inline constexpr layout hdma_wr_hist_entry{"hdma_wr_hist_entry", 20, hdma_wr_hist_entry_members, {
    .columns = {"idx            seq    caller_fid        len         line_num     src          hdma_addr      ",
                " 0x%-11x%-11u%-11u%s %-11u0x%-11x%s \n", 96}}};

inline constexpr member hwrm_timeout_entry_members[] = {
    {0, "req",         2, form::request},
    {2, "caller_chnl", 1, form::channel},
    {3, "resp_time",   1, form::timestamp},
    {4, "seq_id",      2, form::hex},
    {6, "err_code",    2, form::error},
    {8, "timestamp",   4, form::timestamp},
};
inline constexpr layout hwrm_timeout_entry{"hwrm_timeout_entry", 12, hwrm_timeout_entry_members, {
    .columns = {"idx                req             caller_chnl          resp_time       seq_id       err_code"
                "          timestamp     ",
                " 0x%-11x%s %s %s 0x%-11x%s %s \n", 119}}};

inline constexpr member hwrm_timeout_info_members[] = {
    { 0, "first",         hwrm_timeout_entry, form::structure},
    {12, "last",          hwrm_timeout_entry, form::structure},
    {24, "worst",         hwrm_timeout_entry, form::structure},
    {36, "total_counter", 2, form::dec},
    {38, "late_counter",  2, form::dec},
};
inline constexpr layout hwrm_timeout_info{"hwrm_timeout_info", 40, hwrm_timeout_info_members, {
    .key = {"total_counter"},
    .columns = {"idx         total_counter  late_counter ",
                " 0x%-11x%-14u%-13u\n", 40}}};

inline constexpr member history_logs_members[] = {
    {   0, "events",     {async_event_entry, 10}, form::table},
    { 160, "next_event", 1, form::dec},
    { 164, "errors",     {non_fatal_err_hist_entry, 64}, form::table},
    { 932, "next_error", 1, form::dec},
    { 936, "writes",     {nvm_wr_hist_entry, 16}, form::table},
    {1064, "next_write", 1, form::dec},
};
inline constexpr layout history_logs{"history_logs", 1068, history_logs_members};

// clang-format on
}
