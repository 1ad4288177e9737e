// Describes the firmware's class-of-service queues.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr const char* queue_modes =
    "0=UNUSED 1=L2_LOSSY 2=L2_LOSSLESS 3=ROCE_LOSSY 4=ROCE_LOSSLESS 5=TEST 6=UNKNOWN 7=SHARED_LOSSLESS";

inline constexpr member tx_queue_profile_members[] = {
    { 0, "full_assert",        2,       form::mbufs},
    { 2, "full_max_assert",    2,       form::mbufs},
    { 4, "full_deassert",      2,       form::mbufs},
    { 6, "full_max_deassert",  2,       form::mbufs},
    { 8, "num_rsvd",           2,       form::mbufs},
    {10, "shared_mbuf",        2,       form::mbufs},
    {12, "shared_mbuf_adjust", 1,       form::mbufs},
    {13, "max_queue_cnt",      1,       form::dec},
    {14, "mode",               1,       form::hex, {.names = queue_modes}},
    {15, "",                   1,       form::hole},
    {16, "xoff_assert",        2,       form::dec},
    {18, "xoff_deassert",      2,       form::dec},
    {20, "xoff_max_assert",    2,       form::dec},
    {22, "xoff_max_deassert",  2,       form::dec},
    {24, "queue_name",         {1, 16}, form::text},
};
inline constexpr layout tx_queue_profile{"tx_queue_profile", 40, tx_queue_profile_members};

inline constexpr member rx_queue_profile_members[] = {
    { 0, "full_assert",        2,       form::mbufs},
    { 2, "full_max_assert",    2,       form::mbufs},
    { 4, "full_deassert",      2,       form::mbufs},
    { 6, "full_max_deassert",  2,       form::mbufs},
    { 8, "num_rsvd",           2,       form::mbufs},
    {10, "xoff_assert",        2,       form::mbufs},
    {12, "xoff_max_assert",    2,       form::mbufs},
    {14, "xoff_deassert",      2,       form::mbufs},
    {16, "xoff_max_deassert",  2,       form::mbufs},
    {18, "shared_mbuf",        2,       form::mbufs},
    {20, "shared_mbuf_adjust", 1,       form::mbufs},
    {21, "max_queue_cnt",      1,       form::dec},
    {22, "mode",               1,       form::hex, {.names = queue_modes}},
    {23, "queue_name",         {1, 16}, form::text},
    {39, "",                   1,       form::hole},
};
inline constexpr layout rx_queue_profile{"rx_queue_profile", 40, rx_queue_profile_members};

inline constexpr member cos2bw_cfg_members[] = {
    { 0, "valid",      1, form::hexdec},
    { 3, "queue_id",   1, form::hexdec},
    { 4, "min_bw",     4, form::hexdec},
    { 8, "max_bw",     4, form::hexdec},
    {12, "tsa_assign", 1, form::hexdec},
    {13, "pri_lvl",    1, form::hexdec},
    {14, "bw_weight",  1, form::hexdec},
};
inline constexpr layout cos2bw_cfg{"cos2bw_cfg", 16, cos2bw_cfg_members, {
    .key = {"valid"},
    .columns = {"idx           valid    queue_id   min_bw    max_bw  tsa_assign  pri_lvl   bw_weight ",
                " 0x%-11x%-11u%-11u%-11u%-11u%-11u%-11u%-11u\n", 88}}};

inline constexpr member mbuf_pool_members[] = {
    { 0, "pool_name", {1, 24}, form::text},
    {24, "pool_size", 4,       form::hexdec},
};
inline constexpr layout mbuf_pool{"mbuf_pool", 28, mbuf_pool_members, {
    .columns = {"idx              pool_name       pool_size ",
                " 0x%-11x %-20s\n%-11u\n", 44}}};

inline constexpr member cos_queue_cfg_members[] = {
    {   0, "tx_flags",         {4, 20}, form::hex, {
        .groups = "ROCE(0:0) LOSSLESS(1:1) VALID(2:2) JUMBO_FRAME(3:3) PROFILE(6:4)\n"
                  "DEFAULT(7:7) PFC(8:8) PORT(10:9) ENABLE(11:11) CNP(12:12) HOST(19:16)\n"
                  "ROCE_RESP(20:20)",
        .elements = filter::valid}},
    {  80, "rx_flags",         {4, 20}, form::hex, {
        .groups = "ROCE(0:0) LOSSLESS(1:1) VALID(2:2) JUMBO_FRAME(3:3) PROFILE(6:4)\n"
                  "DEFAULT(7:7) PFC(8:8) PORT(10:9) ENABLE(11:11) CNP(12:12) LPBK_FC_CHNL(15:13)\n"
                  "HOST(19:16) ECN(20:20) POOL(22:21)",
        .elements = filter::valid}},
    { 160, "tx_queue",         {tx_queue_profile, 5}, form::list, {.elements = filter::with_queues}},
    { 360, "rx_queue",         {rx_queue_profile, 5}, form::list, {.elements = filter::with_queues}},
    { 560, "port_tx_queue",    tx_queue_profile, form::structure},
    { 600, "port_rx_queue",    rx_queue_profile, form::structure},
    { 640, "tx_prealloc_size", 2,       form::mbufs},
    { 642, "rx_prealloc_size", 2,       form::mbufs},
    { 644, "push_reserved",    1,       form::mbufs},
    { 645, "profile_idx",      1,       form::dec, {.names = "0xFF=NO_MATCH"}},
    { 646, "error_code",       1,       form::hexdec, {
        .names = "0=NO_ERROR 1=NO_QOS_PROFILE 2=BAD_QOS_SIGNATURE 3=PROFILE_NOT_FOUND 4=TOO_MANY_PORT "
                 "5=TOO_MANY_QUEUE"}},
    { 647, "profile_flags",    1,       form::hexdec, {
        .groups = "QUEUE_BY_DEST_HOST(0:0) DEDICATED_TX_QUEUES(1:1) RX_BUFFER_POOL_MODE(3:2){0=SHARED "
                  "1=INDEPENDENT 2=UNSPECIFIED}\n"
                  "HOST_RX_QUEUES(4:4)"}},
    { 648, "cos2bw",           {cos2bw_cfg, 20}, form::table},
    { 968, "rx_mbuf_pools",    {mbuf_pool, 4}, form::table},
    {1080, "rx_rate_limits",   {1, 2},  form::hex},
};
inline constexpr layout cos_queue_cfg{"cos_queue_cfg", 1084, cos_queue_cfg_members};

// clang-format on
}
