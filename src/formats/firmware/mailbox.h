// Describes the mailbox through which the firmware receives debug commands.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member fw_dbgcmd_target_desc_members[] = {
    {0, "kind", 1, form::dec, {.names = "0=DEFAULT 1=LISR 2=HISR 3=TASK 4=MAX"}},
    {2, "id",   2, form::hex},
};
inline constexpr layout fw_dbgcmd_target_desc{"fw_dbgcmd_target_desc", 4, fw_dbgcmd_target_desc_members, {
    .columns = {"idx           kind       id    ",
                " 0x%-11x %-7s   0x%-11x\n", 33}}};

inline constexpr member fw_dbgcmd_cmd_members[] = {
    { 0, "type",        4, form::dec, {.names = "0=NONE 1=MEM_OP 2=CACHE_OP 3=CRASH 4=MAX"}},
    { 4, "flags",       4, form::hex},
    { 8, "tgt_desc",    fw_dbgcmd_target_desc, form::structure},
    {12, "input_data",  4, form::location},
    {16, "output_data", 4, form::location},
    {20, "ret_code",    2, form::signed_dec, {
        .names = "0=OK -1=FAILED -2=BAD_CMD -3=BAD_TARGET -4=INVALID -5=FAULT -6=EXIST -7=ALREADY -8=BUSY "
                 "-9=TIMEOUT -10=NOT_FOUND -11=NO_SUPPORT -12=NO_MEM -13=NO_DEV -14=NO_ACCESS -15=NO_FUNC "
                 "-16=BAD_TYPE -17=BAD_ADDR -18=BAD_SIZE -19=BAD_RANGE -20=BAD_ALIGNMENT -21=TOO_BIG -22=INTERNAL"}},
};
inline constexpr layout fw_dbgcmd_cmd{"fw_dbgcmd_cmd", 24, fw_dbgcmd_cmd_members, {
    .columns = {"idx           type      flags   input_data output_data  ret_code ",
                " 0x%-11x %-8s  0x%-11x%s%s %-13s\n", 68}}};

inline constexpr member fw_dbgcmd_shmem_members[] = {
    { 0, "signature", 4,        form::hex, {.valid = 0xFDEBC0AD}},
    { 4, "version",   4,        form::dec, {.valid = 1}},
    { 8, "status",    4,        form::dec, {.names = "0=IDLE 1=REQ 2=IN_PROG"}},
    {12, "seq",       4,        form::dec},
    {16, "cmd",       fw_dbgcmd_cmd, form::structure},
    {40, "buf",       {1, 256}, form::hex_dump},
};
inline constexpr layout fw_dbgcmd_shmem{"fw_dbgcmd_shmem", 296, fw_dbgcmd_shmem_members, {
    .columns = {"idx         signature   version    status      seq             buf         ",
                " 0x%-11x %-21s %-19s %-7s   %-11u%s \n", 77}}};

// clang-format on
}
