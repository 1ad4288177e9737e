// The words that the attributes of a packet spec take as values, such as "random". The number of a word is its place in
// the table of names in words.cpp.
#pragma once
#include <cstdint>
#include <string_view>

namespace traffic {

// clang-format off
enum class word : uint8_t {
    off = 0, on, random, fixed, increment, specified,
    hardware = 7, software, hard_soft, soft_soft,
    ethernet_ii = 12, raw = 14, llc, snap = 17, torix2, torix, vntag, unicast,
    none = 24, automatic = 26, zeros, ones, aa55, x55aa,
    ip = 47, ipv6, rarp, arp, flow, udp, tcp,
    hop_by_hop, ip_header, routing, fragment, itr, resource, security, authentication, icmp,
    options = 64, options16, options48, gre, nvgre, vxlan, nge, nop, mss, ws, ts, sack, all,
    fragment1 = 86, fragment2, pfc, mpls_u, mpls_m, mpls_2u, mpls_2m,
    fcoe = 94, roce, bth = 98, fcoe_vft = 101, l2gre, ptp = 104, invalid = 106,
};
// clang-format on

const char* name_of(word code);

}

// Return the word whose name is found in TEXT, or word::invalid if there is none.
traffic::word l2_main_find_value_name(std::string_view text);  // the first name in the table that TEXT contains
traffic::word l2_main_match_value_name(std::string_view text); // the name that is equal to TEXT
