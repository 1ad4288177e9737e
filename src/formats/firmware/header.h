// Describes the headers of the firmware's shared memory. They contain the addresses of all other structures, and the
// record of the last crash.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member core_dump_members[] = {
    { 0, "active",          1,       form::hex},
    { 1, "err_code",        1,       form::hex, {
        .names = "1=ERROR_CREATING_TIMER_HISR 2=ERROR_CREATING_TIMER_TASK 3=STACK_OVERFLOW 4=UNHANDLED_INTERRUPT "
                 "5=NOT_IN_SUPERVISOR_MODE 6=NOT_ENOUGH_DTLBS 7=NOT_ENOUGH_ITLBS 8=STACK_UNDERFLOW "
                 "9=UNHANDLED_EXCEPTION"}},
    { 2, "crash_cnt",       2,       form::dec},
    { 4, "lr",              4,       form::hex},
    { 8, "pc",              4,       form::hex},
    {12, "xpsr",            4,       form::hex, {
        .groups = "ISR_NUM(8:0){0=BASE_LVL 2=NMI 11=SV_CALL 16=INTR_HBEAT1 17=INTR_HBEAT2 18=INTR_EVENT1_0 "
                  "19=INTR_EVENT1_1 20=INTR_EVENT1_2 21=INTR_UDMAC_DONE 22=INTR_EVENT2_0 23=INTR_EVENT2_1 "
                  "24=INTR_EVENT2_2 25=INTR_EVENT2_3 26=INTR_PARITY_ERR 27=INTR_LARQ_DQ 28=INTR_UDMAC_ERR "
                  "29=INTR_PXP_EPROM 30=INTR_SMBUS0_I2C0 31=INTR_WOL 32=INTR_COMM_CHNL 33=INTR_UART_RX "
                  "34=INTR_LATQ 35=INTR_GPIO 36=INTR_PCIE_RST 37=INTR_STAT 38=INTR_GRC1 39=INTR_HOSTDMA_READ "
                  "40=INTR_VMAIN_CHG 41=INTR_LNK_STATE0_CHG 42=INTR_FLR 43=INTR_LNK_STATUS 255=INTISR_239} "
                  "IT_2_7(15:10) T(24:24) IT_0_1(26:25)\n"
                  "Q(27:27) V(28:28) C(29:29) Z(30:30) N(31:31)",
        .named_in_rows = true}},
    {16, "arm_sp",          4,       form::hex},
    {20, "arm_vector",      4,       form::hex},
    {24, "por_time",        4,       form::uptime},
    {28, "reg",             {4, 14}, form::hex},
    {84, "thread",          4,       form::location},
    {88, "fault_addr",      4,       form::hex},
    {92, "arch_error_type", 4,       form::hex},
};
inline constexpr layout core_dump{"core_dump", 96, core_dump_members, {.key = {"active"}}};

inline constexpr member arm_scs_members[] = {
    { 0, "shcsr", 4, form::hex, {
        .groups = "MEMFAULTACT(0:0) BUSFAULTACT(1:1) USGFAULTACT(3:3) SVCALLACT(7:7)\n"
                  "MONITORACT(8:8) PENDSVACT(10:10) SYSTICKACT(11:11) USGFAULTPENDED(12:12)\n"
                  "MEMFAULTPENDED(13:13) BUSFAULTPENDED(14:14) SVCALLPENDED(15:15) MEMFAULTENA(16:16)\n"
                  "BUSFAULTENA(17:17) USGFAULTENA(18:18)",
        .only_if = {"shcsr"}}},
    { 4, "cfsr",  4, form::fault_status},
    { 8, "hfsr",  4, form::hex, {.groups = "VECTTBL(1:1) FORCED(30:30) DEBUGEVT(31:31)", .only_if = {"hfsr"}}},
    {12, "dfsr",  4, form::hex, {.only_if = {"dfsr"}}},
    {16, "mmfar", 4, form::hex, {.only_if = {"cfsr", 1 << 7}}},
    {20, "bfar",  4, form::hex, {.only_if = {"cfsr", 1 << 15}}},
    {24, "afsr",  4, form::hex, {.only_if = {"afsr"}}},
};
inline constexpr layout arm_scs{"arm_scs", 28, arm_scs_members, {.key = {"cfsr hfsr dfsr afsr"}}};

inline constexpr member cfw_shmem_members[] = {
    {  0, "signature",                 4,       form::hex, {.valid = 0xBEEF1234}},
    {  4, "size",                      2,       form::dec},
    {  8, "trace_buf_offset",          4,       form::location},
    { 12, "fw_version",                4,       form::version},
    { 16, "bc_global_data_offset",     4,       form::location},
    { 22, "flags",                     1,       form::hex, {.groups = "DBG_BLD(0:0) DUAL_IMAGE_BLD(1:1)"}},
    { 23, "utc_offset",                1,       form::signed_dec, {
        .names = "-44=PACIFIC_MIDWAY -40=PACIFIC_HAWAII -38=PACIFIC_MARQUESAS -36=US_ALASKA -32=US_PACIFIC "
                 "-28=US_ARIZONA -24=AMERICA_COSTA_RICA -20=AMERICA_CANCUN -16=AMERICA_BARBADOS "
                 "-14=AMERICA_NEWFOUNDLAND -12=AMERICA_SAO_PAULO -8=ATLANTIC_SOUTH_GEORGIA -4=ATLANTIC_CAPE_VERDE "
                 "0=UTC 4=AMSTERDAM 8=EGYPT 12=EUROPE_MOSCOW 14=IRAN 16=ASIA_DUBAI 18=ASIA_KABUL "
                 "20=ANTARCTICA_MAWSON 22=ASIA_COLOMBO 23=ASIA_KATHMANDU 24=INDIAN_CHAGOS 26=INDIAN_COCOS "
                 "28=ASIA_BANGKOK 32=ASIA_HONG_KONG 34=ASIA_PYONGYANG 35=AUSTRALIA_EUCLA 36=ASIA_TOKYO "
                 "38=AUSTRALIA_DARWIN 40=AUSTRALIA_SYDNEY 42=AUSTRALIA_LORD_HOWE 44=ANTARCTICA_MACQUARIE "
                 "48=ANTARCTICA_SOUTH_POLE 51=PACIFIC_CHATHAM 52=PACIFIC_APIA 56=PACIFIC_KIRITIMATIS",
        .name_width = 30}},
    { 24, "hwrm_version",              4,       form::version},
    { 28, "asic_version",              4,       form::version},
    { 32, "trace_buf_size",            2,       form::dec},
    { 34, "ext_bss_size",              2,       form::dword_count},
    { 36, "fw_heartbeat",              4,       form::uptime},
    { 40, "hwrm_history_offset",       4,       form::location},
    { 44, "build_date",                4,       form::date},
    { 48, "last_pcie_rst",             4,       form::uptime},
    { 52, "core_dump_info",            core_dump, form::structure},
    {148, "pcie_rst_cnt",              1,       form::dec},
    {149, "chip_cfg",                  1,       form::chip_config, {
        .title = "VALUE(5:0) PLDM_MODE(6:6) FASTBOOT(7:7)"}},
    {150, "pcie_version",              2,       form::hex},
    {152, "nulist_ptr",                4,       form::location},
    {156, "mgmt_shmem_ptr",            4,       form::location},
    {160, "last_rodod_rst",            4,       form::uptime},
    {164, "last_vmain_assert",         4,       form::uptime},
    {168, "reg_trace_buf",             4,       form::location},
    {172, "por_date",                  4,       form::calendar},
    {176, "cur_tcb_ptr",               4,       form::location},
    {180, "scs_regs",                  arm_scs, form::structure},
    {208, "fw_ver64",                  {2, 4},  form::version64},
    {216, "dev_state",                 4,       form::hexdec, {.names = "0=NORMAL 0xDEADDEAD=FATAL"}},
    {220, "crash_dump_meta_ptr",       4,       form::location},
    {224, "afm_dev_offset",            4,       form::location},
    {228, "cfa_data_offset",           4,       form::location},
    {232, "cfa_data_s_offset",         4,       form::location},
    {236, "cfa_data_e_offset",         4,       form::location},
    {240, "ctxm_pf_res_offset",        4,       form::location},
    {244, "ctxm_per_func_data_offset", 4,       form::location},
    {248, "ctxm_state_offset",         4,       form::location},
    {252, "hwrm_roce_history_offset",  4,       form::location},
    {256, "tag_commit",                {1, 64}, form::text},
    {320, "ipc_chnl_offset",           4,       form::location},
    {324, "uart_trace_ctrl_ptr",       4,       form::location},
    {328, "mem_info_shmem_ptr",        4,       form::location},
    {332, "dbgcmd_shmem_ptr",          4,       form::location},
    {336, "ueid",                      {4, 8},  form::hex},
    {368, "build_user",                {1, 16}, form::text},
};
inline constexpr layout cfw_shmem{"cfw_shmem", 384, cfw_shmem_members};

inline constexpr member srt_host_shmem_members[] = {
    {  0, "signature",           4,       form::hex, {.valid = 0x53525448}},
    {  4, "size",                2,       form::dec},
    {  8, "fw_version",          4,       form::version},
    { 12, "fw_ver64",            {2, 4},  form::version64},
    { 20, "build_date",          4,       form::date},
    { 24, "fw_heartbeat",        4,       form::uptime},
    { 32, "trace_buf_offset",    4,       form::location},
    { 36, "trace_buf_size",      4,       form::dec},
    { 40, "reg_trace_buf",       4,       form::location},
    { 44, "chip_cfg",            1,       form::chip_config},
    { 45, "pcie_rst_cnt",        1,       form::dec},
    { 48, "nulist_ptr",          4,       form::location},
    { 52, "core_dump_info",      core_dump, form::structure},
    {148, "crash_dump_meta_ptr", 4,       form::location},
    {152, "ipc_chnl_offset",     4,       form::location},
    {156, "mem_info_shmem_ptr",  4,       form::location},
    {160, "dbgcmd_shmem_ptr",    4,       form::location},
    {164, "build_user",          {1, 16}, form::text},
};
inline constexpr layout srt_host_shmem{"srt_host_shmem", 180, srt_host_shmem_members};

// clang-format on
}
