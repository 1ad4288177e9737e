#include "traffic/frames/headers.h"

using namespace traffic;
using namespace formats;

namespace {

constexpr uint32_t ptp_seconds = 0x12345678, ptp_sequence = 94, ptp_port = 1;
constexpr uint8_t ptpv1_clock[] = {1, 2, 3, 4, 5, 6}, ptpv2_clock[] = {0, 1, 2, 3, 4, 5, 6, 7};

enum ptp_kind : uint32_t { ptp_sync, delay_request, follow_up, delay_response, peer_delay_follow_up };

// clang-format off
constexpr struct {
    uint32_t nanoseconds, v1_length, v2_length, v2_type, v2_control;
} ptp_messages[] = { // by kind
    {   0, 124, 44, 0x0, 0},
    {2000, 124, 44, 0x1, 1},
    {1000,  52, 44, 0x8, 2},
    {2000,  60, 54, 0x9, 3},
    {2000,   0, 54, 0xA, 3},
};
// clang-format on

struct ipv6_header {
    word kind;
    uint8_t number;
    uint8_t length; // the length of an extension header; 0 for other headers
};

// clang-format off
constexpr ipv6_header ipv6_headers[] = {
    {word::tcp,        protocol::tcp},            {word::udp,            protocol::udp},
    {word::icmp,       protocol::icmpv6},         {word::bth,            protocol::bth},
    {word::ip_header,  protocol::ipv4},           {word::itr,            protocol::itr},
    {word::resource,   protocol::resource},       {word::hop_by_hop,     protocol::hop_by_hop, 8},
    {word::routing,    protocol::routing, 24},    {word::fragment,       protocol::fragment, 8},
    {word::fragment1,  protocol::fragment, 8},    {word::fragment2,      protocol::fragment, 8},
    {word::security,   protocol::security, 8},    {word::authentication, protocol::authentication, 24},
    {word::options,    protocol::destination, 8}, {word::options16,      protocol::destination, 16},
    {word::options48,  protocol::destination, 48},
};
// clang-format on

ipv6_header find_ipv6_header(word kind) {
    const auto found = std::ranges::find(ipv6_headers, kind, &ipv6_header::kind);
    return found != std::end(ipv6_headers) ? *found : ipv6_header{word::none, protocol::none};
}

uint32_t length_field(size_t length) { return static_cast<uint32_t>(std::min<size_t>(length, 0xFFFF)); }

enum arp_operation : uint16_t { arp_request = 1, rarp_request = 3 };

writer start_arp(room body, arp_operation operation) {
    constexpr uint16_t ethernet = 1;
    return writer(body).u16(ethernet).u16(ether::ipv4).u8(header::mac).u8(4).u16(operation);
}

uint32_t by_variant(uint32_t variant, std::initializer_list<uint32_t> words) {
    return std::data(words)[variant < words.size() ? variant : 0];
}

}

uint32_t traffic::ptpv1_length(uint32_t kind) {
    return kind < std::size(ptp_messages) ? ptp_messages[kind].v1_length : 0;
}
uint32_t traffic::ptpv2_length(uint32_t kind) {
    return kind < std::size(ptp_messages) ? ptp_messages[kind].v2_length : 0;
}

uint32_t traffic::gre_length(uint32_t variant) { return by_variant(variant, {4, 4, 4, 8, 8, 8, 4, 8}); }

uint32_t traffic::nge_options(uint32_t flags) { return (flags & 6) << 5; }

uint32_t traffic::extension_length(word kind) { return kind == word::none ? 0 : find_ipv6_header(kind).length; }

uint8_t traffic::next_header_of(word kind) { return find_ipv6_header(kind).number; }

uint32_t l2_build_mpls_label(uint32_t label, uint32_t traffic_class, bool bottom, uint32_t ttl) {
    return label << 12 | (traffic_class & 7) << 9 | uint32_t{bottom} << 8 | (ttl & 0xFF);
}

uint16_t l2_ethertype_of_l3(word l3) {
    switch (l3) {
    case word::ip: return ether::ipv4;
    case word::ipv6: return ether::ipv6;
    case word::rarp: return ether::rarp;
    case word::arp: return ether::arp;
    case word::flow:
    case word::pfc: return ether::control;
    case word::mpls_u:
    case word::mpls_2u: return ether::mpls;
    case word::mpls_m:
    case word::mpls_2m: return ether::mpls_multicast;
    case word::fcoe:
    case word::fcoe_vft: return ether::fcoe;
    case word::roce: return ether::roce;
    case word::ptp: return ether::ptp;
    default: return 0xDEAD;
    }
}

void l2_build_arp_request(room body, bytes mac, uint32_t sender, uint32_t target) {
    start_arp(body, arp_request).bytes(mac).u32(sender).skip(header::mac).u32(target);
}

void l2_build_rarp_request(room body, bytes mac) { start_arp(body, rarp_request).bytes(mac).skip(4).bytes(mac); }

void l2_build_pause_frame(room body, uint32_t time) { writer(body).u16(mac_control::pause).u16(time); }

void l2_build_pfc_frame(room body, uint32_t classes, std::span<const uint16_t> times) {
    writer out = writer(body).u16(mac_control::priority_pause).u16(classes);
    for (const uint16_t time : times) out.u16(time);
}

void l2_build_ptpv1_message(room body, uint32_t kind) {
    constexpr uint32_t version = 1, ethernet = 1, assisted = 8, stratum = 4;
    const bool is_event = kind < follow_up;
    const uint32_t nanoseconds = ptp_messages[kind].nanoseconds;

    writer(body).u16(version).u16(version).bytes(bytes_in("_DFLT"));
    writer(body, 20).u8(is_event ? 1 : 2).u8(ethernet).bytes(ptpv1_clock).u16(ptp_port).u16(ptp_sequence);
    writer(body, 32).u8(kind).skip(1).u16(assisted);
    if (is_event) {
        writer(body, 40).u32(ptp_seconds).u32(nanoseconds);
        writer(body, 54).bytes(ptpv1_clock).skip(2).u16(ptp_sequence).u32(stratum).bytes(bytes_in("DFLT"));
        // The interval between the sync messages, the stratum of the local clock, and the parent clock.
        writer(body, 80).u32(1).skip(8).u32(stratum).skip(4).u16(1).bytes(ptpv1_clock);
    } else if (kind == follow_up) {
        writer(body, 40).u16(ptp_sequence).skip(2).u32(ptp_seconds).u32(nanoseconds);
    } else {
        writer(body, 40).u32(ptp_seconds).u32(nanoseconds);
        // The clock that sent the delay request.
        writer(body, 48).u8(ethernet).skip(1).bytes(ptpv1_clock).u16(ptp_port).u16(ptp_sequence);
    }
}

void l2_build_ptpv2_message(room body, uint32_t kind) {
    const auto& message = ptp_messages[kind];
    writer(body).u8(message.v2_type).u8(2).u16(message.v2_length);
    writer(body, 20).bytes(ptpv2_clock).u16(ptp_port).u16(ptp_sequence).u8(message.v2_control);

    writer out = writer(body, ptpv2_header_length).skip(2).u32(ptp_seconds).u32(message.nanoseconds);
    if (kind >= delay_response) out.bytes(ptpv2_clock).u16(ptp_port); // the clock that asked
}

void l2_build_ipv4_header(room packet, const l2_ipv4_params_t& ip) {
    constexpr uint8_t no_operation = 1;

    writer out(packet);
    out.u8(0x40 + (header::ipv4 + ip.option_length) / 4).u8(ip.tos).u16(length_field(packet.size()));
    out.u16(ip.id).u16(ip.fragment).u8(ip.ttl).u8(ip.protocol).skip(2).u32(ip.source).u32(ip.destination);
    for (uint32_t i = 1; i < ip.option_length; ++i) out.u8(no_operation); // the last byte ends the list
}

void l2_build_ipv6_header(room packet, const l2_spec_t& spec, uint32_t traffic_class, uint32_t next_header) {
    writer out(packet);
    out.u32(6u << 28 | traffic_class << 20 | (spec.ipv6FlowLabel & 0xFFFFF));
    out.u16(length_field(packet.size() - header::ipv6)).u8(next_header).u8(spec.ipv6HopLimit);
    for (const uint16_t part : spec.ipv6SA.words) out.u16(part);
    for (const uint16_t part : spec.ipv6DA.words) out.u16(part);
}

void l2_build_ipv6_ext_header(room packet, word kind, uint8_t next_header) {
    constexpr uint8_t test_option = 0x8B;

    const uint32_t length = extension_length(kind);
    writer out = writer(packet).u8(next_header).u8(kind == word::authentication ? length / 4 - 2 : length / 8 - 1);
    if (kind == word::routing || kind == word::fragment2) out.u16(1); // one segment left; more fragments
    if (kind == word::fragment1) out.u16(0x2000);                     // an offset
    if (kind != word::options16 && kind != word::options48) return;

    out.u8(test_option).u8(length - 4);
    for (uint32_t at = 4; at < length; at += 4) out.u32(0xEFBEADDE);
}

void l2_build_udp_header(room packet, uint32_t source, uint32_t destination) {
    writer(packet).u16(source).u16(destination).u16(length_field(packet.size()));
}

void l2_build_tcp_header(room packet, const l2_tcp_params_t& tcp) {
    constexpr uint32_t window = 8192;

    writer out = writer(packet).u16(tcp.source).u16(tcp.destination).u32(tcp.sequence).u32(tcp.acknowledgement);
    out.u8((header::tcp + tcp.option_length) / 4 << 4).u8(tcp.flags).u16(window);
}

void l2_build_bth(room packet) {
    constexpr uint8_t datagram_send = 0x64, queue_pair = 1;
    writer(packet).u8(datagram_send).skip(6).u8(queue_pair);
}

void l2_build_fcoe_header(room packet, bool with_vft) {
    constexpr uint8_t start_of_frame = 0x2E, vft_routing = 0x50;
    writer(packet, 13).u8(start_of_frame).u8(with_vft ? vft_routing : 0);
}

void l2_build_gre_header(room packet, uint32_t variant, uint16_t carried) {
    constexpr uint32_t with_wrong_checksum = 7;

    const uint32_t flags = by_variant(variant, {0, 3, 8, 0x8000, 0x2000, 0x1000, 0x4000, 0x8000});
    writer out = writer(packet).u16(flags).u16(carried);
    if (variant == with_wrong_checksum) out.u32(0x69696969);
}

void l2_build_nvgre_header(room packet, uint32_t variant, uint32_t vsid) {
    const uint32_t flags = by_variant(variant, {0x2000, 0x2003, 0x2008, 0x8000, 0x1000, 0x1000});
    writer(packet).u16(flags).u16(ether::bridged).u32(vsid << 8);
}

void l2_build_vxlan_header(room packet, uint32_t variant, uint32_t vni) {
    writer(packet).u32(by_variant(variant, {0x08000000, 0x08010203, 0xFF000000, 0})).u32(vni << 8);
}

void l2_build_nge_header(room packet, uint32_t variant, uint32_t vni, uint32_t option_flags) {
    writer(packet)
        .u8(by_variant(variant, {0, 0xC0, 0x3F}))
        .u8(nge_options(option_flags))
        .u16(ether::bridged)
        .u32(vni << 8);
}
