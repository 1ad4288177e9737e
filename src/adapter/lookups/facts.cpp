#include "adapter/lookups/facts.h"
#include "adapter/packets/headers.h"
#include <utility>

namespace adapter {

using enum Fact;
using formats::be16, formats::be32, formats::big_endian, formats::bytes, formats::slice;

namespace {

struct Tunnel {
    enum Kind : uint8_t { vxlan, nge, nvgre, gre, ipv4, ipv6, none = 15 };

    Kind kind = none;
    uint32_t id = 0;
    size_t frame_at = 0; // place of the inner Ethernet header, or 0 if there is none
};

Tunnel tunnel_of(bytes frame, const Layer& outer) {
    if (outer.kind == Layer::unknown) return {};

    const bool is_udp = outer.protocol == protocol::udp;
    const size_t at = is_udp ? outer.payload : outer.transport;
    const uint32_t id = be32(frame, at + 4) >> 8;
    if (is_udp) {
        const bool is_vxlan = be16(frame, outer.transport + formats::in_udp::destination) == formats::udp_port::vxlan;
        return {is_vxlan ? Tunnel::vxlan : Tunnel::nge, id, at + header::overlay};
    }
    if (outer.protocol == protocol::ipv4) return {Tunnel::ipv4};
    if (outer.protocol == protocol::ipv6) return {Tunnel::ipv6};
    if (be16(frame, at + 2) == formats::ether::bridged) return {Tunnel::nvgre, id, at + header::overlay};
    return {Tunnel::gre};
}

Facts facts_of(const Link& link, bytes frame, const Layer& ip) {
    Facts facts;
    facts[to_mac] = link.destination;
    facts[from_mac] = link.source;
    facts[outer_vlan] = link.outer_vlan;
    facts[inner_vlan] = link.inner_vlan;
    facts[type] = link.type;
    if (!ip.is_ip()) return facts;

    const bytes addresses = ip.addresses(frame);
    facts[transport] = ip.protocol;
    if (ip.kind == Layer::ipv4) {
        facts[from_ipv4] = big_endian(addresses.first(4));
        facts[to_ipv4] = big_endian(addresses.last(4));
    } else {
        facts[from_prefix] = big_endian(addresses.first(8));
        facts[from_host] = big_endian(addresses.subspan(8, 8));
        facts[to_prefix] = big_endian(addresses.subspan(16, 8));
        facts[to_host] = big_endian(addresses.last(8));
    }
    if (ip.has_ports()) {
        facts[from_port] = be16(frame, ip.transport);
        facts[to_port] = be16(frame, ip.transport + 2);
    }
    return facts;
}

}

Link::Link(const Subject& subject) {
    const auto add_tag = [this](uint32_t tci) {
        outer_vlan = std::exchange(inner_vlan, tci & 0xFFF);
        ++tags;
    };
    const bytes frame = subject.frame;
    size_t at = header::macs;
    if (subject.stripped_tag != 0) add_tag(subject.stripped_tag);
    for (; tags < 2 && is_tpid(be16(frame, at), subject.configured_tpid); at += header::tag)
        add_tag(be16(frame, at + 2));

    destination = big_endian(slice(frame, 0, header::mac));
    source = big_endian(slice(frame, header::mac, header::mac));
    type = be16(frame, at);
}

Facts facts_of(const Subject& subject) {
    const Headers headers = parse(subject.frame, subject.configured_tpid);
    const Tunnel found = tunnel_of(subject.frame, headers.tunnel);
    Subject innermost = subject;
    if (found.frame_at != 0) innermost = {formats::within(subject.frame, found.frame_at), 0, subject.configured_tpid};

    Facts facts = facts_of(Link(innermost), subject.frame, headers.inner);
    if (found.kind != Tunnel::none) {
        const Facts around = facts_of(Link(subject), subject.frame, headers.tunnel);
        constexpr auto own = static_cast<size_t>(Fact::count);
        std::copy_n(around.values.begin(), own, facts.values.begin() + own);
    }
    facts[interface] = subject.interface;
    facts[priority] = subject.priority;
    facts[tunnel] = found.kind;
    facts[tunnel_id] = found.id;
    return facts;
}

}
