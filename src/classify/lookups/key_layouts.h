// The position of each field in the keys of the engine's lookups.
#pragma once
#include "classify/lookups/flow_key.h"
#include "formats/bits.h"
#include <vector>

namespace classify {

enum class engine_generation : uint8_t { zv2, p3, p4, p45, count };
inline constexpr auto generations = static_cast<size_t>(engine_generation::count);

// Exact-match and wildcard keys are strings of bits. Their first byte holds the profile's id.
struct key_part {
    key_field name;
    uint16_t start; // the number of bits before it
    uint8_t width;  // for an IPv6 address, 72 bits hold the number of its prefix and its lower half
};
struct key_layout {
    uint16_t bits = 0; // 0 if there is no such key type
    std::vector<key_part> parts{};
};
key_layout em_key_layout(uint32_t type, engine_generation chip);
key_layout wildcard_key_layout(uint32_t type); // the key begins in the highest of its 80-bit slices

// Fields in the first row of an exact-match record. A row has 128 bits. The key begins at bit 108 and runs downwards.
// It continues at bit 127 of the next row.
namespace em_record {
inline constexpr formats::field valid{127, 1}, action{111, 16}, priority{109, 2};
}

// Each entry of a TCAM has a record in a second memory. The record says what happens to packets that match the entry.
// These are the record's fields.
namespace wildcard_record {
inline constexpr formats::field priority{0, 2}, action{2, 16}, valid{18, 1};
}
namespace profile_remap {
inline constexpr formats::field wildcard_key{0, 4}, wildcard_profile{4, 8}, wildcard_on{12, 1};
inline constexpr formats::field em_mask{13, 10}, em_key{23, 5}, em_profile{28, 8}, em_on{36, 1};
}

// The fields of an entry of the L2-context TCAM and the VEB's TCAM. If a layout lacks a field, the field's width is 0.
struct l2_layout {
    formats::field svif{}, ivid{}, ovid{}, mac{}, num_tag{}, t_ivid{}, t_ovid{}, t_mac{}, t_num_tag{}, tunnel_type{},
        key_type{}, parif{}, valid{};
};

// clang-format off
inline constexpr l2_layout l2_context_layouts[] = { // by generation
//   svif      ivid     ovid      mac       num_tag   t_ivid    t_ovid    t_mac      t_num_tag tunnel    key_type  parif     valid
    {{72, 8},  {0, 12}, {12, 12}, {24, 48}},
    {{72, 8},  {0, 12}, {12, 12}, {24, 48}, {152, 2}, {80, 12}, {92, 12}, {104, 48}, {154, 2}, {156, 4}},
    {{72, 8},  {0, 12}, {12, 12}, {24, 48}, {156, 2}, {84, 12}, {96, 12}, {108, 48}, {158, 2}, {160, 4}, {164, 2}, {80, 4},  {166, 1}},
    {{72, 12}, {0, 12}, {12, 12}, {24, 48}, {156, 2}, {84, 12}, {96, 12}, {108, 48}, {158, 2}, {160, 4}, {164, 2}, {166, 4}, {170, 1}},
};
inline constexpr l2_layout veb_layout =
    {.ivid = {0, 12}, .ovid = {12, 12}, .mac = {24, 48}, .num_tag = {72, 2}, .parif = {74, 4}, .valid = {79, 1}};

// The fields of an entry of the source-property TCAM. An entry of key type 0 holds an IPv4 address, one of key type 1
// holds an IPv6 prefix and its short number, and one of key type 2 holds only a MAC address.
struct sp_layout {
    formats::field valid, interface, svif;
    formats::field l3_hdr_type{72, 4}, prefix_number{64, 8}, prefix{0, 64}, ipv4{0, 32}, mac{0, 48};
};
inline constexpr sp_layout sp_layouts[] = { // by generation
    {{84, 1}, {},      {76, 8}},
    {{84, 1}, {},      {76, 8}},
    {{88, 1}, {},      {76, 12}},
    {{92, 1}, {88, 4}, {76, 12}},
};
// clang-format on
static_assert(std::size(l2_context_layouts) == generations && std::size(sp_layouts) == generations);

}
