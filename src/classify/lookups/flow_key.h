// The key of a flow, field by field, as the engineer enters it.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

namespace classify {

// The value of every field is a number. The first byte of an address is the number's highest byte.
__extension__ using key_value = unsigned __int128;

enum lookup_kind : uint8_t { exact_match, wildcard, source_property };

// clang-format off
enum class key_field : uint8_t {
    l2_src, l2_dst, l2_etype, l2_ivid, l2_ovid, l2_ctxt, tl2_src, tl2_dst, tl2_ivid, tl2_ovid, tl2_etype,
    l3_src, l3_dst, l3_ip6src, l3_ip6dst, l3_proto, tl3_src, tl3_dst, tl3_proto, l4_src, l4_dst, tl4_src, tl4_dst,
    svif, lcos, tunl_type, tunl_flag, tunl_ctxt, tunl_id, l3_hdr_type, lk_pri, tl3_ip6src, tl3_ip6dst,
    parif, // part of some keys, but no command sets it
};

enum class key_form : uint8_t { u8, u16, u32, mac, ipv4, ipv6 };

struct key_field_row {
    std::string_view name;
    key_form form;
    std::array<uint32_t, 3> presence; // the field's bit in cfa_lookup_t::present, by lookup_kind
};

inline constexpr key_field_row key_fields[] = { // by key_field
    {"l2_src",      key_form::mac,  {0x4,       0,        0x20}},
    {"l2_dst",      key_form::mac,  {0x2,       0x2,      0x2}},
    {"l2_etype",    key_form::u16,  {0x20,      0x20,     0x20}},
    {"l2_ivid",     key_form::u16,  {0x8,       0x8,      0x8}},
    {"l2_ovid",     key_form::u16,  {0x10,      0x10,     0x10}},
    {"l2_ctxt",     key_form::u16,  {0x200,     0x1,      0}},
    {"tl2_src",     key_form::mac,  {0x80000,   0x80000,  0x80000}},
    {"tl2_dst",     key_form::mac,  {0x40000,   0x40000,  0x40000}},
    {"tl2_ivid",    key_form::u16,  {0x10000,   0x10000,  0x10000}},
    {"tl2_ovid",    key_form::u16,  {0x20000,   0x20000,  0x20000}},
    {"tl2_etype",   key_form::u16,  {0x100000,  0x100000, 0x100000}},
    {"l3_src",      key_form::ipv4, {0x400,     0x4,      0x8}},
    {"l3_dst",      key_form::ipv4, {0x80,      0x2,      0}},
    {"l3_ip6src",   key_form::ipv6, {0x400,     0x4,      0xC}},
    {"l3_ip6dst",   key_form::ipv6, {0x80,      0x2,      0}},
    {"l3_proto",    key_form::u8,   {0x100,     0x8,      0}},
    {"tl3_src",     key_form::ipv4, {0x800000,  0,        0}},
    {"tl3_dst",     key_form::ipv4, {0x400000,  0,        0}},
    {"tl3_proto",   key_form::u8,   {0x1000000, 0,        0}},
    {"l4_src",      key_form::u16,  {0x800,     0x40,     0}},
    {"l4_dst",      key_form::u16,  {0x1000,    0x80,     0}},
    {"tl4_src",     key_form::u16,  {0x2000000, 0,        0}},
    {"tl4_dst",     key_form::u16,  {0x4000000, 0,        0}},
    {"svif",        key_form::u16,  {0x1,       0x1,      0x1}},
    {"lcos",        key_form::u8,   {0x40,      0x40,     0x40}},
    {"tunl_type",   key_form::u8,   {0x2000,    0x10,     0}},
    {"tunl_flag",   key_form::u8,   {0x4000,    0x4000,   0x4000}},
    {"tunl_ctxt",   key_form::u32,  {0x200000,  0x200000, 0x200000}},
    {"tunl_id",     key_form::u32,  {0x8000,    0x20,     0}},
    {"l3_hdr_type", key_form::u8,   {0,         0,        0x10}},
    {"lk_pri",      key_form::u8,   {0,         0,        0}},
    {"tl3_ip6src",  key_form::ipv6, {0x800000,  0,        0}},
    {"tl3_ip6dst",  key_form::ipv6, {0x400000,  0,        0}},
    {{},            key_form::u8,   {0x8000000, 0,        0}},
};
// clang-format on

constexpr uint32_t presence_of(key_field field, lookup_kind kind) {
    return key_fields[static_cast<size_t>(field)].presence[kind];
}

}

// The values of all fields. If a value is wider than the field in a key, the key holds only its lowest bits.
struct cfa_flow_key_t {
    std::array<classify::key_value, std::size(classify::key_fields)> values{};

    classify::key_value& operator[](classify::key_field field) { return values[static_cast<size_t>(field)]; }
    classify::key_value operator[](classify::key_field field) const { return values[static_cast<size_t>(field)]; }
};

struct cfa_profile_t {
    uint8_t profile_id = 0, ip_info = 0, l3l4_hdr_info = 0, tunl_hdr_info = 0;
    uint8_t function = 0; // a number from the L2 context, by which the profile is found; 0 on chips before p4
};

// A key for one of the three kinds of lookup.
struct cfa_lookup_t {
    uint8_t key_id = 0; // the key type
    // The presence bits (see key_fields) of the fields that are given.
    uint32_t present = 0;
    cfa_flow_key_t key{};
    cfa_profile_t profile{};

    uint8_t priority() const { return static_cast<uint8_t>(key[classify::key_field::lk_pri]); }
};
