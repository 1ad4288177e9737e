#include "formats/frames/segmentation.h"
#include "formats/frames/network.h"

namespace formats {

namespace {

constexpr char incomplete_ip[] = "Complete IP header expected.\n", incomplete_tcp[] = "Complete TCP header expected.\n";

// The state of the search. Each step checks one header and adds its size to LENGTH, or sets FAULT to an error message.
struct walk : segment_headers {
    bytes frame;
    uint8_t carried = protocol::none;

    bytes rest() const { return within(frame, length); }
    void fail(const char* text) { fault = fault ? fault : text; }
};

void pass_ethernet(walk& at) {
    constexpr uint32_t least_type = 1536, snap_start = 0xAAAA03;

    at.length += header::macs;
    if (be16(at.rest(), 0) == ether::vlan) at.length += header::tag;
    const uint16_t type = be16(at.rest(), 0);
    at.length += sizeof type;

    if (type == ether::mpls || type == ether::mpls_multicast) {
        at.length += byte_at(at.rest(), 2) & 1 ? header::label : 2 * header::label;
    } else if ((type < least_type || type == ether::jumbo_llc) && be32(at.rest(), 0) >> 8 == snap_start) {
        at.length += header::snap;
    } else if (type < least_type) {
        at.fail("Ethernet II frame expected.\n");
    }
}

// Returns the length of an IPv6 extension header, or 0 if KIND isn't an extension header.
uint32_t extension_length(uint8_t kind, bytes extension) {
    switch (kind) {
    case protocol::fragment:
    case protocol::security: return 8;
    case protocol::authentication: return 4 * (byte_at(extension, 1) + 2u);
    case protocol::hop_by_hop:
    case protocol::routing:
    case protocol::destination: return 8 * (byte_at(extension, 1) + 1u);
    default: return 0;
    }
}

void pass_ipv6(walk& at) {
    at.carried = byte_at(at.rest(), in_ipv6::next_header);
    at.length += header::ipv6;
    while (const uint32_t length = extension_length(at.carried, at.rest())) {
        if (at.rest().size() < length) return at.fail(incomplete_ip);
        at.carried = at.rest()[0];
        at.length += length;
    }
}

void pass_ip(walk& at) {
    const bytes ip = at.rest();
    if (ip.size() < header::ipv4) return at.fail(incomplete_ip);

    at.ipv6 = ip[0] >> 4 == 6;
    if (at.ipv6) return pass_ipv6(at);
    if (ip[0] >> 4 != 4) return at.fail("Invalid IP version.\n");
    if (4u * (ip[0] & 0xF) < header::ipv4) return at.fail("Invalid IP header length.\n");

    at.carried = ip[in_ipv4::protocol];
    at.length += 4u * (ip[0] & 0xF);
}

void pass_tunnel(walk& at) {
    constexpr uint16_t overlay_ports[] = {udp_port::vxlan, udp_port::nge};

    const bytes start = at.rest();
    if (at.carried == protocol::gre) {
        at.length += be16(start, 0) != 0 ? 8u : 4u;
        if (be16(start, 2) == ether::bridged) pass_ethernet(at);
    } else if (at.carried == protocol::udp &&
               std::ranges::count(overlay_ports, be16(start, in_udp::destination)) != 0) {
        at.length += header::udp + header::overlay;
        pass_ethernet(at);
    } else if (at.carried != protocol::ipv4 && at.carried != protocol::ipv6) {
        return;
    }
    at.in_tunnel = true;
    at.in_ipv4_tunnel = !at.ipv6;
    pass_ip(at);
}

void pass_tcp(walk& at) {
    if (at.carried != protocol::tcp)
        return at.fail(at.carried == protocol::udp ? incomplete_tcp : "Not IP, TCP, UDP and GRE protocol typ.\n");

    const uint32_t length = 4u * (byte_at(at.rest(), in_tcp::header_words) >> 4);
    if (at.rest().size() < std::max(length, header::tcp)) return at.fail(incomplete_tcp);
    if (length < header::tcp) return at.fail("Invalid TCP header length.\n");
    at.length += length;
}

}

segment_headers find_segment_headers(bytes frame) {
    walk at = {{}, frame};
    for (const auto pass : {pass_ethernet, pass_ip, pass_tunnel, pass_tcp}) pass(at);
    return at;
}

}
