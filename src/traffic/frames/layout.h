// Computes where the headers of a frame are. The generator and the checker both use this, so they always agree on the
// lengths.
#pragma once
#include "traffic/spec/spec.h"

namespace traffic {

// A spec may leave some choices open ("random"). This holds the choices that were made for one frame, as far as the
// frame's layout depends on them.
struct shape {
    word l3, l4, encapsulation;
    bool tagged = true; // only used if the spec leaves the VLAN tags to chance
    uint32_t ip_options = 0, tcp_options = 0;
};

// The VLAN tags of one Ethernet header.
struct tagging {
    word insertion = word::none;
    l2_spec_t::number tag = {};
    uint32_t type = 0, priority = 0;

    // The length of the tags that the adapter inserts, and of those that the tool itself writes, in bytes.
    uint32_t by_adapter() const;
    uint32_t by_software() const;
    // Returns the type and the control field of the first tag. VALUE is the tag's value.
    uint32_t outermost(uint32_t value) const;
};

// The layout of a frame. All offsets count from the frame's first byte on the wire, where the frame includes everything
// that the adapter inserts, except the outer headers of a tunnel. The Ethernet CRC isn't included. If the frame lacks a
// header, that header has the offset of the next one.
struct layout : shape {
    word tunnel = word::none; // the tunnel, if the tool itself writes its headers
    bool adapters_tunnel = false, outer_ipv6 = false;
    tagging tags, inner_tags;

    uint32_t macs = 0; // the MAC addresses; greater than 0 after a stacking header
    uint32_t outer_ip = 0, outer_udp = 0, tunnel_header = 0, inner_macs = 0;
    uint32_t network = 0, transport = 0, bth = 0, payload = 0;
    uint32_t message = 0;      // the payload's length if the kind of frame sets it, as ARP does; otherwise 0
    uint32_t trailer = 0;      // the bytes after the payload: the CRC of RoCE, or the CRC and the end mark of FCoE
    uint32_t adapters_crc = 0; // bytes of the trailer that the adapter inserts
    uint32_t uncounted = 0;    // bytes of the trailer that aren't counted in the frame lengths of a spec

    bool is_ip() const { return l3 == word::ip || l3 == word::ipv6 || l3 == word::roce; } // RoCE has an IPv6 header
    bool is_fcoe() const { return l3 == word::fcoe || l3 == word::fcoe_vft; }
    bool has_outer_ip() const { return outer_udp > outer_ip; }
    bool has_outer_udp() const { return tunnel_header > outer_udp; }
    bool has_inner_macs() const { return network > inner_macs; }
    bool has_bth() const { return payload > bth; }

    uint32_t overhead() const;                // the bytes of a spec's frame length that aren't payload
    uint32_t size_for(uint32_t length) const; // the size on the wire of a frame that has this length in the spec
};

inline constexpr word random_l3[] = {word::arp, word::rarp, word::ip, word::ipv6, word::none};
inline constexpr word random_encapsulation[] = {word::ethernet_ii, word::raw, word::llc, word::snap};
inline constexpr uint32_t shortest_frame = 60; // without its CRC

inline uint32_t whole_words(uint32_t bytes) { return (bytes + 3) & ~3u; }
inline bool over_udp(word tunnel) { return tunnel == word::vxlan || tunnel == word::nge; }
uint32_t labels_of(word tunnel); // the number of MPLS labels; 0 for other tunnels

// The IPv6 extension headers that the spec asks for; none for RoCE.
std::span<const word> extensions_of(const l2_spec_t& spec, word l3);
shape fullest_shape(const l2_spec_t& spec, word l3); // the choices that lead to the longest headers
layout layout_of(const l2_spec_t& spec, const shape& decided);
tagging outer_tags(const l2_spec_t& spec, word l3, bool tagged);
uint32_t malformed_variant(const l2_spec_t& spec); // 0 if the tunnel's header is well formed (see headers.h)

}

// Raises the spec's minPktLen to what the headers need. If frames of this spec can't be built, prints a message and
// returns false.
bool l2_main_compute_overhead(l2_spec_t& spec);
