// Writes the headers of network protocols. The memory must be filled with zeros before. The caller adds the checksums.
#pragma once
#include "formats/frames/network.h"
#include "traffic/spec/spec.h"

namespace traffic {

using room = std::span<uint8_t>;

// Writes numbers one after the other, in network byte order. If a number is too large, its upper bits are dropped. What
// doesn't fit into the memory isn't written.
class writer {
public:
    explicit writer(room place, size_t start = 0) : rest(place.subspan(std::min(start, place.size()))) {}

    writer& u8(uint32_t value) {
        if (!rest.empty()) rest[0] = static_cast<uint8_t>(value);
        return skip(1);
    }
    writer& u16(uint32_t value) { return u8(value >> 8).u8(value); }
    writer& u32(uint32_t value) { return u16(value >> 16).u16(value); }
    writer& bytes(formats::bytes data) {
        // std::ranges::copy would be slower here, because it copies byte by byte.
        std::copy_n(data.data(), std::min(data.size(), rest.size()), rest.data());
        return skip(data.size());
    }
    writer& skip(size_t count) {
        rest = rest.subspan(std::min(count, rest.size()));
        return *this;
    }
    size_t left() const { return rest.size(); }

private:
    room rest;
};

inline void fill(room place, uint32_t byte) { std::fill_n(place.data(), place.size(), static_cast<uint8_t>(byte)); }

inline constexpr uint32_t control_length = 46, fcoe_length = 38, vft_length = 8, ptpv2_header_length = 34;

uint32_t ptpv1_length(uint32_t kind); // returns 0 if there is no such message
uint32_t ptpv2_length(uint32_t kind);
uint32_t gre_length(uint32_t variant);
uint32_t nge_options(uint32_t flags); // the second byte of an NGE header, for this tunnelFlag of a spec
uint32_t extension_length(word kind);
uint8_t next_header_of(word kind); // the number that stands for this header in the field "next header" of IPv6

}

struct l2_ipv4_params_t {
    uint32_t option_length, protocol, source, destination, ttl, id, fragment, tos;
};

struct l2_tcp_params_t {
    uint32_t source, destination, sequence, acknowledgement, flags, option_length;
};

uint16_t l2_ethertype_of_l3(traffic::word l3);

// Each of these writes everything that follows the Ethernet header of its frame. A PTPv1 message follows a UDP header
// instead.
void l2_build_arp_request(traffic::room body, formats::bytes mac, uint32_t sender, uint32_t target);
void l2_build_rarp_request(traffic::room body, formats::bytes mac);
void l2_build_pause_frame(traffic::room body, uint32_t time);
void l2_build_pfc_frame(traffic::room body, uint32_t classes, std::span<const uint16_t> times);
void l2_build_ptpv1_message(traffic::room body, uint32_t kind);
void l2_build_ptpv2_message(traffic::room body, uint32_t kind);

// PACKET is the memory for the header and for everything that follows the header in the packet. The functions compute
// the header's length fields from the size of PACKET.
void l2_build_ipv4_header(traffic::room packet, const l2_ipv4_params_t& ip);
void l2_build_ipv6_header(traffic::room packet, const l2_spec_t& spec, uint32_t traffic_class, uint32_t next_header);
void l2_build_ipv6_ext_header(traffic::room packet, traffic::word kind, uint8_t next_header);
void l2_build_udp_header(traffic::room packet, uint32_t source, uint32_t destination);
void l2_build_tcp_header(traffic::room packet, const l2_tcp_params_t& tcp);
void l2_build_bth(traffic::room packet);
void l2_build_fcoe_header(traffic::room packet, bool with_vft);

// VARIANT 0 is the usual header. The others have unusual or wrong fields. An unknown variant counts as 0.
void l2_build_gre_header(traffic::room packet, uint32_t variant, uint16_t carried);
void l2_build_nvgre_header(traffic::room packet, uint32_t variant, uint32_t vsid);
void l2_build_vxlan_header(traffic::room packet, uint32_t variant, uint32_t vni);
void l2_build_nge_header(traffic::room packet, uint32_t variant, uint32_t vni, uint32_t option_flags);

// Returns the label's entry as a number. The caller stores it, because a frame and an encapsulation block need
// different byte orders.
uint32_t l2_build_mpls_label(uint32_t label, uint32_t traffic_class, bool bottom, uint32_t ttl);
