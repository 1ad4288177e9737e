// Describes the record from the chip's production, which is at the start of its one-time-programmable memory.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member avs_info_members[] = {
    { 0, "word_0", 4, form::hex, {
        .groups = "MAIN_DISABLE(0:0) MAIN_PVTMON_BG(3:1) MAIN_PVTMON_REF_MAX(6:4)\n"
                  "MAIN_PVTMON_REF_MIN0(10:7) MAIN_PVTMON_REF_MIN1(13:11) MAIN_VTRAP_ENABLE(14:14)\n"
                  "MGMT_DISABLE(15:15) MGMT_PVTMON_BG(18:16) MGMT_PVTMON_REF_MAX(21:19)\n"
                  "MGMT_PVTMON_REF_MIN0(25:22) MGMT_PVTMON_REF_MIN1(28:26) MGMT_VTRAP_ENABLE(29:29)\n"
                  "ADJ_VOLTAGE_LO(31:30)"}},
    { 4, "word_1", 4, form::hex, {
        .groups = "ADJ_VOLTAGE_HI(1:0) SRAM_MON_N_PROCESS(3:2) SRAM_MON_P_PROCESS(5:4)\n"
                  "SRAM_MON_VALID(6:6) VMAIN_DAC_OVERRIDE(7:7) VMAIN_DACCODE(17:8)\n"
                  "VMGMT_DAC_OVERRIDE(18:18) VMGMT_DACCODE(28:19)"}},
    { 8, "word_2", 4, form::hex},
    {12, "word_3", 4, form::hex},
};
inline constexpr layout avs_info{"avs_info", 16, avs_info_members};

inline constexpr member cm_otp_members[] = {
    { 0, "row_0",          4,      form::hex, {.groups = "LOT_NUM(16:0) WFR_NUM(21:17) WFR_X(30:22)"}},
    { 4, "row_1",          4,      form::hex, {
        .groups = "WFR_Y(8:0) PROG_REL_DATE_DAY(13:9) PROG_REL_DATE_MON(17:14) PROG_REL_DATE_YR(24:18)\n"
                  "PROG_REV_CTRL_0(29:25) PROBED_BIN1(30:30){0=NO 1=YES}"}},
    { 8, "ft1_prog_rel",   2,      form::hex, {.groups = "DAY(4:0) MON(8:5) YR(15:9)"}},
    {10, "ft2_prog_rel",   2,      form::hex, {.groups = "DAY(4:0) MON(8:5) YR(15:9)"}},
    {12, "row_3_hi",       2,      form::hex, {
        .groups = "PROG_REV_CTRL1(4:0) MEM_REP_1(5:5) ANALOG_TRIM(6:6) SCREEN_BIT(11:7)\n"
                  "QA_SAMP_TEST(13:12) FT_BIN1(14:14){0=NO 1=YES}"}},
    {14, "",               2,      form::hole},
    {16, "row_4_7",        {4, 4}, form::hex},
    {32, "bond_id",        4,      form::hex},
    {36, "row_9",          4,      form::hex, {.groups = "CHIP_NUM(17:13)"}},
    {40, "tm_bits",        4,      form::hex},
    {44, "jtag_device_id", 2,      form::hex},
    {46, "reserved",       2,      form::hex},
    {48, "avs",            avs_info, form::structure},
};
inline constexpr layout cm_otp{"cm_otp", 64, cm_otp_members};

// clang-format on
}
