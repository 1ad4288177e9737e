// What a frame and its way tell the lookups: the fields of which their keys are made.
#pragma once
#include "adapter/packets/ways.h"
#include <array>

namespace adapter {

// An Ethernet header. A single tag is the inner one.
struct Link {
    explicit Link(const Subject& subject);

    uint64_t destination = 0, source = 0;
    uint32_t outer_vlan = 0, inner_vlan = 0, tags = 0;
    uint16_t type = 0;
};

enum class Fact : uint8_t {
    partition, // from the frame's L2 context
    context,   // from the frame's L2 context
    interface, // of the port or transmit ring that the frame came by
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
    to_number, // a byte that stands for that half
    from_number,
    to_host, // the lower half
    from_host,
    transport, // its protocol
    to_port,
    from_port,
    tunnel,
    tunnel_id,
    tunnel_flags,   // always 0: a chip extracts them only if its registers ask for it
    tunnel_context, // always 0, for the same reason
    count
};

// The same of the headers around a tunnel.
constexpr Fact outer(Fact inner) {
    return static_cast<Fact>(static_cast<size_t>(inner) + static_cast<size_t>(Fact::count));
}

struct Facts {
    std::array<uint64_t, 2 * static_cast<size_t>(Fact::count)> values{};

    uint64_t& operator[](Fact name) { return values[static_cast<size_t>(name)]; }
    uint64_t operator[](Fact name) const { return values[static_cast<size_t>(name)]; }
};

// Without a tunnel, the outer ones are all 0.
Facts facts_of(const Subject& subject);

}
