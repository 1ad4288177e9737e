// The facts about a frame from which the lookups make their keys: the fields of its headers, and the port or ring that
// it comes from.
#pragma once
#include "adapter/packets/ways.h"
#include <array>

namespace adapter {

// The Ethernet header of a frame. If the frame has only one VLAN tag, that is the inner tag.
struct Link {
    explicit Link(const Subject& subject);

    uint64_t destination = 0, source = 0;
    uint32_t outer_vlan = 0, inner_vlan = 0, tags = 0;
    uint16_t type = 0;
};

enum class Fact : uint8_t {
    partition, // from the frame's L2 context
    context,   // from the frame's L2 context
    interface, // number of the port or transmit ring that the frame comes from
    priority,  // the class of service of that port or ring
    to_mac,
    from_mac,
    outer_vlan,
    inner_vlan,
    type,
    to_ipv4,
    from_ipv4,
    to_prefix, // the upper half of an IPv6 address
    from_prefix,
    to_number, // a byte that stands for the upper half
    from_number,
    to_host, // the lower half of an IPv6 address
    from_host,
    transport, // the protocol that the IP header names
    to_port,
    from_port,
    tunnel,
    tunnel_id,
    tunnel_flags,   // always 0: a chip extracts them only if its registers ask for it
    tunnel_context, // always 0, for the same reason
    count
};

// INNER is a fact about a frame's inner headers. Returns the same fact about the outer headers, which a tunnel has
// added.
constexpr Fact outer(Fact inner) {
    return static_cast<Fact>(static_cast<size_t>(inner) + static_cast<size_t>(Fact::count));
}

struct Facts {
    std::array<uint64_t, 2 * static_cast<size_t>(Fact::count)> values{};

    uint64_t& operator[](Fact name) { return values[static_cast<size_t>(name)]; }
    uint64_t operator[](Fact name) const { return values[static_cast<size_t>(name)]; }
};

// Returns the facts about a frame. If the frame has no tunnel, all outer facts are 0.
Facts facts_of(const Subject& subject);

}
