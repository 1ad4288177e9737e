// Describes how the adapter's PCIe interface is divided among several hosts.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member mhb_host_info_members[] = {
    { 0, "mode",                            1, form::hex, {.names = "0=PAXC 1=EP0 2=EP1 3=EP2 4=EP3"}},
    { 1, "pf_start",                        1, form::hex},
    { 2, "pf_per_host",                     1, form::dec},
    { 3, "state",                           1, form::dec, {.names = "0=INACTIVE 1=ACTIVE 2=DISABLED"}},
    { 4, "vf_start",                        2, form::hex},
    { 6, "vf_per_host",                     2, form::dec},
    { 8, "ungraceful_shutdown_failure_cnt", 1, form::dec},
    { 9, "flags",                           1, form::dec, {.groups = "POWERING_DOWN(0:0)"}},
    {10, "last_perst_event",                1, form::dec},
    {12, "pcie_rst_ts",                     4, form::dec},
};
inline constexpr layout mhb_host_info{"mhb_host_info", 16, mhb_host_info_members, {.key = {"pf_per_host"}}};

inline constexpr member tx_credit_info_members[] = {
    {0, "ph",   1, form::dec},
    {1, "nph",  1, form::dec},
    {2, "cplh", 1, form::dec},
    {3, "pd",   1, form::dec},
    {4, "npd",  1, form::dec},
    {5, "cpld", 1, form::dec},
};
inline constexpr layout tx_credit_info{"tx_credit_info", 6, tx_credit_info_members};

inline constexpr member rx_credit_info_members[] = {
    {0, "ph",  2, form::dec},
    {2, "pd",  2, form::dec},
    {4, "nph", 2, form::dec},
    {6, "npd", 2, form::dec},
};
inline constexpr layout rx_credit_info{"rx_credit_info", 8, rx_credit_info_members};

inline constexpr member mhb_device_info_members[] = {
    {  0, "enable_flags",                 1, form::hexdec, {.groups = "PAXC(0:0) EP0(1:1) EP1(2:2) EP2(3:3) EP3(4:4)"}},
    {  1, "max_host_cnt",                 1, form::dec},
    {  2, "pipe_mux_mode",                1, form::hex, {
        .names = "0=1X16EP 1=2X8EP 2=4X4EP 3=2X8RC 4=4X4RC 5=8X2RC 6=3X4_2X2RC 7=1X4_6X2RC 8=COMBO_1X8EP_4X2RC "
                 "9=COMBO_1X8EP_2X4RC 10=COMBO_2X4EP_2X4RC 11=COMBO_2X4EP_4X2RC 12=COMBO_1X4EP_6X2RC "
                 "13=COMBO_2X4EP_1X4RC_2X2RC 14=RSVD 15=PIN_STRAP 16=MAX"}},
    {  3, "active_pf_cnt",                1, form::dec},
    {  4, "sku_devid",                    2, form::hex},
    {  6, "cap_flags",                    2, form::hex},
    {  8, "total_ungraceful_failure_cnt", 1, form::dec},
    {  9, "",                             3, form::hole},
    { 12, "host_data",                    {mhb_host_info, 5}, form::table},
    { 92, "ep_tx_credit",                 {tx_credit_info, 4}, form::table},
    {116, "pxp_tx_credit",                tx_credit_info, form::structure},
    {122, "pxp_rx_credit",                rx_credit_info, form::structure},
    {130, "",                             2, form::hole},
    {132, "rx_cosq_rules",                4, form::location},
};
inline constexpr layout mhb_device_info{"mhb_device_info", 136, mhb_device_info_members};

// clang-format on
}
