// Where the headers of a frame lie. Generator and checker both go by this, so their lengths can't disagree.
#pragma once
#include "traffic/spec/spec.h"

namespace traffic {

// What a spec may leave to chance and a frame's layout depends on, decided for one frame.
struct shape {
    word l3, l4, encapsulation;
    bool tagged = true; // where tags are left to chance
    uint32_t ip_options = 0, tcp_options = 0;
};

// The VLAN tags of one Ethernet header.
struct tagging {
    word insertion = word::none;
    l2_spec_t::number tag = {};
    uint32_t type = 0, priority = 0;

    uint32_t by_adapter() const; // bytes
    uint32_t by_software() const;
    uint32_t outermost(uint32_t value) const; // the type and control words of the first tag, with this tag value
};

// Offsets in the frame as it is on the wire, without its CRC: with all that the adapter inserts. A header that the
// frame lacks has the offset of the next one.
struct layout : shape {
    word tunnel = word::none; // that software builds
    bool adapters_tunnel = false, outer_ipv6 = false;
    tagging tags, inner_tags;

    uint32_t macs = 0; // behind a stacking header
    uint32_t outer_ip = 0, outer_udp = 0, tunnel_header = 0, inner_macs = 0;
    uint32_t network = 0, transport = 0, bth = 0, payload = 0;
    uint32_t message = 0;      // the payload's length where the kind of frame sets it
    uint32_t trailer = 0;      // behind the payload: the CRC of RoCE, or that of FCoE and its end
    uint32_t adapters_crc = 0; // bytes of the trailer that the adapter inserts
    uint32_t uncounted = 0;    // bytes of the trailer by which the frame is longer than its spec says

    bool is_ip() const { return l3 == word::ip || l3 == word::ipv6 || l3 == word::roce; } // RoCE has an IPv6 header
    bool is_fcoe() const { return l3 == word::fcoe || l3 == word::fcoe_vft; }
    bool has_outer_ip() const { return outer_udp > outer_ip; }
    bool has_outer_udp() const { return tunnel_header > outer_udp; }
    bool has_inner_macs() const { return network > inner_macs; }
    bool has_bth() const { return payload > bth; }

    uint32_t overhead() const;                // what a spec's lengths count beside the payload
    uint32_t size_for(uint32_t length) const; // on the wire, for one of those lengths
};

inline constexpr word random_l3[] = {word::arp, word::rarp, word::ip, word::ipv6, word::none};
inline constexpr word random_encapsulation[] = {word::ethernet_ii, word::raw, word::llc, word::snap};
inline constexpr uint32_t shortest_frame = 60; // without its CRC

inline uint32_t whole_words(uint32_t bytes) { return (bytes + 3) & ~3u; }
inline bool over_udp(word tunnel) { return tunnel == word::vxlan || tunnel == word::nge; }
uint32_t labels_of(word tunnel); // 0 unless it is MPLS

std::span<const word> extensions_of(const l2_spec_t& spec, word l3); // the IPv6 extension headers, none for RoCE
shape fullest_shape(const l2_spec_t& spec, word l3);                 // with the longest headers
layout layout_of(const l2_spec_t& spec, const shape& decided);
tagging outer_tags(const l2_spec_t& spec, word l3, bool tagged);
uint32_t malformed_variant(const l2_spec_t& spec); // of the tunnel's header

}

// Raises minPktLen to what the headers need. False, with a message, when the spec's frames can't be built.
bool l2_main_compute_overhead(l2_spec_t& spec);
