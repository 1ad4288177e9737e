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
    partition, // these three come from the first stage
    interface,
    context,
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
    priority, // it isn't known which of a frame's priorities this is: always 0
    tunnel,
    tunnel_id,
    tunnel_flags, // they aren't known either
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
