// Builds tunnels. Either the tool writes the outer headers into the frame, or it describes them to the adapter in an
// encapsulation block.
#include "traffic/frames/draft.h"

namespace traffic {

namespace {

using enum word;
using namespace formats;

// Offsets in the encapsulation block. Most numbers in the block are in host byte order. IPv4's id and fragment field,
// the IPv6 header, NGE's protocol and the VNI are exceptions: they are in network byte order, because the chip's record
// takes them as they are.
namespace place {
constexpr size_t kind = 0, destination_mac = 12, network = 20, destination = 28, source_port = 44,
                 destination_port = 46, flags = 48, carried = 50, vni = 52, code = 64, family = 68, source_mac = 72,
                 source = 80;
constexpr size_t tos = 21, id = 22, fragment = 24, ttl = 26, protocol = 27; // of IPv4
constexpr size_t inner_label = 24;
}

constexpr uint32_t family_ipv4 = 1, family_ipv6 = 3;

// clang-format off
constexpr struct {
    word tunnel;
    uint32_t kind, code;
} kinds[] = {
    {gre,    0x1012C, 5}, {l2gre,  0x1012C},  {nvgre,   0xC12C},   {vxlan,   0x513C},   {nge, 0x913C},
    {mpls_u, 0x30C,   5}, {mpls_m, 0x30C, 5}, {mpls_2u, 0x40C, 5}, {mpls_2m, 0x40C, 5},
};
// clang-format on

uint8_t outer_protocol(word tunnel, word l3) {
    if (tunnel == ip) return l3 == ip ? protocol::ipv4 : protocol::ipv6;
    return over_udp(tunnel) ? protocol::udp : protocol::gre;
}

void put16(room block, size_t offset, uint32_t value) { put(block, offset, static_cast<uint16_t>(value)); }

void describe_labels(const l2_spec_t& spec, room block) {
    const uint32_t traffic_class = spec.tos >> 5;
    put(block, place::network, l2_build_mpls_label(0, traffic_class, labels_of(spec.tunnel) == 1, spec.ipTTL));
    if (labels_of(spec.tunnel) == 2)
        put(block, place::inner_label, l2_build_mpls_label(0, traffic_class + 1, true, spec.ipTTL + 1));
}

void describe_ipv4(draft& work, word tunnel, room block) {
    const l2_spec_t& spec = work.spec;
    block[place::network] = 0x45; // the version, and a header of five 32-bit words
    block[place::protocol] = outer_protocol(tunnel, work.at.l3);
    if (work.at.is_ip()) {
        writer(block, place::tos).u8(spec.tos);
        writer(block, place::ttl).u8(spec.ipTTL);
        writer(block, place::id).u16(take_id(work));
        writer(block, place::fragment).u16(spec.ipFlagsFragOffset);
    }
    put(block, place::destination, spec.ipDA.value);
    put(block, place::source, spec.ipSA.value);
    put(block, place::family, family_ipv4);
}

void describe_ipv6(const l2_spec_t& spec, room block) {
    constexpr uint32_t kind_step = 0x100; // the difference between the kinds for IPv6 and for IPv4

    std::array<uint8_t, header::ipv6> whole{};
    l2_build_ipv6_header(whole, spec, spec.ipv6Priority, outer_protocol(spec.tunnel, ipv6));
    writer(block, place::network).bytes(within(whole, 0, in_ipv6::source));
    writer(block, place::source).bytes(within(whole, in_ipv6::source, in_ipv6::destination - in_ipv6::source));
    writer(block, place::destination).bytes(within(whole, in_ipv6::destination));
    put(block, place::kind, get<uint32_t>(block, place::kind) + kind_step);
    put(block, place::family, family_ipv6);
}

void describe_tunnel_header(draft& work, word tunnel, room block) {
    constexpr uint32_t vni_valid = 0x08;
    const l2_spec_t& spec = work.spec;
    if (tunnel == gre || tunnel == l2gre) put16(block, place::flags, work.chance.next());
    if (!over_udp(tunnel)) return;

    put16(block, place::source_port, spec.tcpSP.value);
    put16(block, place::destination_port, spec.tunnelL3DP);
    put16(block, place::flags, tunnel == vxlan ? vni_valid : nge_options(spec.tunnelFlag) << 8);
    if (tunnel == nge) writer(block, place::carried).u16(ether::bridged);
    writer(block, place::vni).u32(spec.tunnelID << 8);
}

void describe_for_adapter(draft& work) {
    const l2_spec_t& spec = work.spec;
    const word tunnel = work.at.is_fcoe() ? nvgre : spec.tunnel;
    const auto row = std::ranges::find_if(kinds, [&](const auto& known) { return known.tunnel == tunnel; });
    if (row == std::end(kinds)) return; // an adapter can't build IP in IP

    const room block = work.encap.emplace();
    put(block, place::kind, row->kind);
    put(block, place::code, row->code);
    writer(block, place::destination_mac).bytes(spec.macDA.bytes);
    writer(block, place::source_mac).bytes(spec.macSA.bytes);
    if (labels_of(tunnel) != 0) return describe_labels(spec, block);

    if (work.at.l3 == ipv6 && work.at.outer_ipv6 && tunnel != nvgre) {
        describe_ipv6(spec, block);
    } else {
        describe_ipv4(work, tunnel, block);
    }
    describe_tunnel_header(work, tunnel, block);
}

void build_labels(draft& work) {
    // The tunnelID that asks for a random label, and the tunnelFlag that sets the TTL to 0.
    constexpr uint32_t drawn = 1, without_ttl = 1;
    const l2_spec_t& spec = work.spec;
    const uint32_t null_label = work.at.l3 == ipv6 ? 2 : 0; // tells the receiver what follows
    const uint32_t traffic_class = spec.tos >> 5, ttl_mask = spec.tunnelFlag == without_ttl ? 0 : 0xFF;

    writer out(work.frame, work.at.tunnel_header);
    if (labels_of(work.at.tunnel) == 1) {
        out.u32(l2_build_mpls_label(null_label, traffic_class, true, spec.ipTTL & ttl_mask));
        return;
    }
    uint32_t label = spec.tunnelID;
    if (label == drawn)
        label = (work.model.empty() ? work.chance.next() : be32(work.model, work.at.tunnel_header) >> 12) & 0xFFFF;
    out.u32(l2_build_mpls_label(label, traffic_class, false, spec.ipTTL & ttl_mask));
    out.u32(l2_build_mpls_label(null_label, traffic_class + 1, true, (spec.ipTTL + 1) & ttl_mask));
}

void build_tunnel_header(draft& work) {
    const l2_spec_t& spec = work.spec;
    const room packet = work.from(work.at.tunnel_header);
    const uint32_t variant = malformed_variant(spec);
    switch (work.at.tunnel) {
    case ip: return;
    case gre: return l2_build_gre_header(packet, variant, inner_type(work.at));
    case l2gre: return l2_build_gre_header(packet, variant, ether::bridged);
    case nvgre: return l2_build_nvgre_header(packet, variant, spec.tunnelID);
    case vxlan: return l2_build_vxlan_header(packet, variant, spec.tunnelID);
    case nge: return l2_build_nge_header(packet, variant, spec.tunnelID, spec.tunnelFlag);
    default: return build_labels(work);
    }
}

void build_outer_ip(draft& work) {
    const l2_spec_t& spec = work.spec;
    const layout& at = work.at;
    const uint8_t carried = outer_protocol(at.tunnel, at.l3);
    if (at.outer_ipv6) return l2_build_ipv6_header(work.from(at.outer_ip), spec, spec.tunnelIpv6Priority, carried);

    l2_ipv4_params_t params = {at.ip_options, carried, spec.ipSA.value + 1, spec.ipDA.value + 1};
    params.tos = spec.tunnel_tos;
    if (at.l3 != arp) {
        params.ttl = spec.ipTTL;
        params.id = at.is_ip() && spec.tunnelIpFragId != 0 ? spec.tunnelIpFragId : take_id(work);
        params.fragment = spec.ipFlagsFragOffset;
    }
    const uint32_t given = spec.tunnelIpChksumVal != 0 ? spec.tunnelIpChksumVal : spec.ipChksumVal;
    build_ipv4(work, at.outer_ip, params, spec.tunnelIpChksumGen == specified ? std::optional(given) : std::nullopt);
}

void build_outer_udp(draft& work) {
    const l2_spec_t& spec = work.spec;
    l2_build_udp_header(work.from(work.at.outer_udp), spec.tcpSP.value, spec.tunnelL3DP);
    const bool without_checksum = spec.tcpChksumGen == hardware && spec.RoCEv2Mode != 0;
    if (!without_checksum) sum_transport(work, work.at.outer_ip, work.at.outer_udp, protocol::udp);
}

}

std::vector<uint8_t> inserted_headers(const l2_spec_t& spec, const l2_tun_encap_t& block, size_t carried, bytes found) {
    std::vector<uint8_t> headers(found.size());
    const auto part = [&block](size_t offset, size_t size) { return within(block, offset, size); };
    const auto number = [&block](size_t offset) { return get<uint32_t>(block, offset); };
    const auto adopt = [&](bool unknown, size_t offset, size_t size) {
        if (unknown) writer(headers, offset).bytes(within(found, offset, size));
    };
    const bool over_ipv6 = number(place::family) == family_ipv6;
    const size_t ip = header::ethernet, udp = ip + (over_ipv6 ? header::ipv6 : header::ipv4);
    const auto behind = [&](size_t offset) { return static_cast<uint32_t>(headers.size() - offset + carried); };

    writer out(headers);
    out.bytes(part(place::destination_mac, header::mac)).bytes(part(place::source_mac, header::mac));
    adopt(spec.macDA.mode == word::random, 0, header::mac);
    adopt(spec.macSA.mode == word::random, header::mac, header::mac);
    out.u16(over_ipv6 ? ether::ipv6 : ether::ipv4);
    if (over_ipv6) {
        out.bytes(part(place::network, in_ipv6::source)).bytes(part(place::source, 16));
        out.bytes(part(place::destination, 16));
        writer(headers, ip + in_ipv6::length).u16(behind(udp));
        adopt(spec.ipv6SA.mode == word::random, ip + in_ipv6::source, 16);
        adopt(spec.ipv6DA.mode == word::random, ip + in_ipv6::destination, 16);
    } else {
        out.bytes(part(place::network, 2)).u16(behind(ip)).bytes(part(place::id, 6)).u16(0);
        out.u32(number(place::source)).u32(number(place::destination));
        adopt(spec.ipFragGen != specified, ip + in_ipv4::id, 2);
        adopt(spec.ipSA.mode == word::random, ip + in_ipv4::source, 4);
        adopt(spec.ipDA.mode == word::random, ip + in_ipv4::destination, 4);
        if (headers.size() < udp) return headers; // the frame was cut off before the end of its outer IP header
        const room packet = room(headers).subspan(ip, header::ipv4);
        writer(packet, in_ipv4::checksum).u16(l2_inet_checksum(packet, in_ipv4::checksum));
    }
    writer(headers, udp)
        .u16(get<uint16_t>(block, place::source_port))
        .u16(get<uint16_t>(block, place::destination_port))
        .u16(behind(udp))
        .skip(2)
        .bytes(part(place::flags, header::overlay));
    return headers;
}

void build_tunnel(draft& work) {
    const layout& at = work.at;
    if (at.adapters_tunnel) return describe_for_adapter(work);
    if (at.tunnel == none) return;

    if (at.has_inner_macs()) build_ethernet(work, at.inner_macs, at.inner_tags, inner_type(at));
    build_tunnel_header(work);
    if (at.has_outer_ip()) build_outer_ip(work);
    if (at.has_outer_udp()) build_outer_udp(work);
}

}
