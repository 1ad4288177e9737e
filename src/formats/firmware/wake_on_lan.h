// Describes the firmware's wake-on-LAN filters, and its record of why it last woke the host.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr member magic_wol_info_members[] = {
    { 0, "flags",    4,      form::hexdec, {.groups = "PF_FIELD(15:0) NCSI(16:16) PORT_FIELD(30:29) OOB(31:31)"}},
    { 4, "mac_addr", {1, 6}, form::hex},
    {10, "",         2,      form::hole},
};
inline constexpr layout magic_wol_info{"magic_wol_info", 12, magic_wol_info_members, {.key = {"flags"}}};

inline constexpr member ip_sync_wol_info_members[] = {
    { 0, "flags",         4,      form::hexdec, {.groups = "PF_FIELD(15:0)"}},
    { 4, "ipv4_src_addr", 4,      form::hexdec},
    { 8, "ipv4_src_mask", 4,      form::hexdec},
    {12, "ipv4_dst_addr", 4,      form::hexdec},
    {16, "ipv4_dst_mask", 4,      form::hexdec},
    {20, "ipv6_src_addr", {4, 4}, form::hex},
    {36, "ipv6_src_mask", {4, 4}, form::hex},
    {52, "ipv6_dst_addr", {4, 4}, form::hex},
    {68, "ipv6_dst_mask", {4, 4}, form::hex},
    {84, "src_port",      2,      form::hexdec},
    {86, "dst_port",      2,      form::hexdec},
};
inline constexpr layout ip_sync_wol_info{"ip_sync_wol_info", 88, ip_sync_wol_info_members, {.key = {"flags"}}};

inline constexpr member eapol_wol_info_members[] = {
    {0, "flags",    4, form::hexdec, {.groups = "PF_FIELD(15:0)"}},
    {4, "id_valid", 1, form::hexdec},
    {5, "id",       1, form::hexdec},
    {6, "",         2, form::hole},
};
inline constexpr layout eapol_wol_info{"eapol_wol_info", 8, eapol_wol_info_members, {.key = {"flags"}}};

inline constexpr member bitmap_wol_info_members[] = {
    {  0, "flags",   4,        form::hexdec, {.groups = "PF_FIELD(15:0) PORT_FIELD(31:30)"}},
    {  4, "offset",  1,        form::hexdec},
    {  5, "size",    1,        form::hexdec},
    {  6, "pattern", {1, 128}, form::hex},
    {134, "mask",    {1, 16},  form::hex},
    {150, "",        2,        form::hole},
    {152, "crc",     4,        form::hexdec},
};
inline constexpr layout bitmap_wol_info{"bitmap_wol_info", 156, bitmap_wol_info_members, {.key = {"flags"}}};

inline constexpr member reason_wol_info_members[] = {
    {0, "flags",       1,        form::hexdec, {.groups = "FILTER_NUM(3:0) FILTER_TYPE(5:4) VALID(7:7)"}},
    {1, "port",        1,        form::hexdec},
    {2, "packet_size", 1,        form::hexdec},
    {3, "packet",      {1, 192}, form::hex},
};
inline constexpr layout reason_wol_info{"reason_wol_info", 195, reason_wol_info_members, {.key = {"flags"}}};

inline constexpr member wol_info_members[] = {
    {   0, "magic",   {magic_wol_info, 16}, form::list},
    { 192, "ip_sync", {ip_sync_wol_info, 16}, form::list},
    {1600, "eapol",   {eapol_wol_info, 16}, form::list},
    {1728, "bitmap",  {bitmap_wol_info, 16}, form::list},
    {4224, "reason",  reason_wol_info, form::structure},
    {4419, "",        1, form::hole},
};
inline constexpr layout wol_info{"wol_info", 4420, wol_info_members, {
    .columns = {"idx        @",
                " 0x%-11x\n", 11}}};

// clang-format on
}
