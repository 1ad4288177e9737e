// Describes two structures of the firmware's operating system, so that `cdbg` can print them: the start of its lists of
// objects, and the record of a task. The objects themselves are in objects.h.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr uint32_t nu_task_id = 0x5441534B, nu_hisr_id = 0x48495352;

inline constexpr member nu_list_members[] = {
    { 0, "signature",      4, form::hex, {.valid = 0x534F554E}},
    { 4, "task_list",      4, form::location},
    { 8, "hisr_list",      4, form::location},
    {16, "pool_list",      4, form::location},
    {20, "sema_list",      4, form::location},
    {24, "queue_list",     4, form::location},
    {28, "timer_list",     4, form::location},
    {32, "event_grp_list", 4, form::location},
    {36, "pipe_list",      4, form::location},
};
inline constexpr layout nu_list{"nu_list", 64, nu_list_members};

inline constexpr member cs_node_members[] = {
    {0, "previous", 4, form::location},
    {4, "next",     4, form::location},
    {8, "priority", 1, form::dec},
};
inline constexpr layout cs_node{"cs_node", 12, cs_node_members};

inline constexpr member nu_tcb_members[] = {
    { 0, "node",          cs_node, form::structure},
    {12, "id",            4,      form::hex, {.names = "0x5441534B=TASK 0x48495352=HISR"}},
    {16, "name",          {1, 8}, form::text},
    {24, "status",        1,      form::hex, {
        .names = "0=READY 1=PURE_SUSPEND 2=SLEEP_SUSPEND 3=MAILBOX_SUSPEND 4=QUEUE_SUSPEND 5=PIPE_SUSPEND "
                 "6=SEMAPHORE_SUSPEND 7=EVENT_SUSPEND 8=PARTITION_SUSPEND 9=MEMORY_SUSPEND 10=DRIVER_SUSPEND "
                 "11=FINISHED 12=TERMINATED",
        .only_if = {.members = "id", .equals = nu_task_id}}},
    {26, "priority",      1,      form::dec},
    {36, "stack_start",   4,      form::location},
    {40, "stack_end",     4,      form::location},
    {44, "stack_pointer", 4,      form::location},
    {48, "stack_sz",      4,      form::hexdec},
};
inline constexpr layout nu_tcb{"nu_tcb", 68, nu_tcb_members, {
    .columns = {"idx            id         name                 status           priority   stack_sz   ",
                " 0x%-11x %-4s       %-20s\n %-17s%-11u%s%s%s%-11u\n"}}};

// clang-format on
}
