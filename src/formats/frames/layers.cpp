#include "formats/frames/layers.h"
#include "formats/frames/decode.h"

namespace formats {

namespace {

constexpr uint16_t gre_checksum = 0x8000, gre_key = 0x2000, gre_sequence = 0x1000;

// Returns the length of an IPv6 extension header, or 0 if the header isn't an extension that this file can skip.
size_t extension_length(uint8_t kind, uint8_t length_byte) {
    switch (kind) {
    case protocol::hop_by_hop:
    case protocol::fragment:
    case protocol::security: return 8;
    case protocol::routing:
    case protocol::authentication: return 24;
    case protocol::destination: return length_byte <= 1 || length_byte == 5 ? 8 * (length_byte + 1u) : 0;
    default: return 0;
    }
}

carrier ipv4_carrier(bytes packet) {
    constexpr uint16_t more_or_offset = 0x3FFF;
    return {.packet = packet,
            .protocol = packet[in_ipv4::protocol],
            .headers = header::ipv4 + ipv4_option_length(packet),
            .length = be16(packet, in_ipv4::length),
            .is_fragment = (be16(packet, in_ipv4::fragment) & more_or_offset) != 0};
}

carrier ipv6_carrier(bytes packet) {
    constexpr int most_extensions = 8;
    constexpr uint16_t more_or_offset = 0xFFF9;

    carrier ip = {packet, packet[in_ipv6::next_header], header::ipv6, header::ipv6 + be16(packet, in_ipv6::length),
                  true};
    for (int i = 0; i < most_extensions; ++i) {
        const bytes extension = slice(packet, ip.headers, extension_length(ip.protocol, byte_at(ip.rest(), 1)));
        if (extension.empty()) break;
        if (ip.protocol == protocol::fragment && be16(extension, 2) & more_or_offset) ip.is_fragment = true;
        ip.protocol = extension[0];
        ip.headers += extension.size();
    }
    return ip;
}

layer behind_udp(bytes udp) {
    const uint16_t port = be16(udp, in_udp::destination);
    if (udp.size() < header::udp || (port != udp_port::vxlan && port != udp_port::nge)) return {};
    return {ether::bridged, within(udp, header::udp + header::overlay), port == udp_port::vxlan ? "VXLAN" : "NGE"};
}

layer behind_gre(const carrier& ip) {
    const bytes gre = ip.rest();
    const uint16_t flags = be16(gre, 0), type = be16(gre, 2);
    if (type == ether::bridged) {
        const bool keyed = ip.is_ipv6 ? flags == gre_key : (flags & gre_key) != 0;
        const size_t length = (keyed ? 8u : 4u) + (flags & (gre_sequence | gre_checksum) ? 4u : 0u);
        return {type, within(gre, length), keyed ? "NVGRE" : "L2GRE"};
    }
    if (type != ether::ipv4 && type != ether::ipv6) return {};

    const bool longer = ip.is_ipv6 ? flags != 0 : (flags & (gre_checksum | gre_key | gre_sequence)) != 0;
    return {type, within(gre, longer ? 8 : 4), "GRE"};
}

}

carrier carrier_in(const layer& outer) {
    layer network = outer;
    if (outer.type == ether::bridged) {
        const l2_header l2 = l2_parse_l2_header(outer.data);
        network = {l2.type, within(outer.data, l2.kind->length)};
    }
    if (network.type == ether::ipv4 && network.data.size() >= header::ipv4) return ipv4_carrier(network.data);
    if (network.type == ether::ipv6 && network.data.size() >= header::ipv6) return ipv6_carrier(network.data);
    return {};
}

layer tunnel_in(const carrier& ip) {
    switch (ip.protocol) {
    case protocol::udp: return behind_udp(ip.rest());
    case protocol::gre: return behind_gre(ip);
    case protocol::ipv4: return {ether::ipv4, ip.rest(), "IPV4"};
    case protocol::ipv6: return {ether::ipv6, ip.rest(), "IPV6"};
    default: return {};
    }
}

}
