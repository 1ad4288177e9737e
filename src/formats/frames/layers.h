// Finds the next packet inside a frame or a tunnel. It skips IP headers with their extensions, and the headers of
// tunnels.
#pragma once
#include "formats/frames/network.h"

namespace formats {

// An Ethernet frame, an IPv4 packet or an IPv6 packet.
struct layer {
    uint16_t type = 0; // ether::bridged for a frame, ether::ipv4 or ether::ipv6; 0 if there is nothing
    bytes data;
    const char* tunnel = nullptr; // the name of the tunnel that contains it, or null
};

// An IP packet, and where its payload begins.
struct carrier {
    bytes packet; // empty if there is no IP packet
    uint8_t protocol = protocol::none;
    size_t headers = 0, length = 0; // LENGTH is the length that the IP header states
    bool is_ipv6 = false;
    // A fragment's TCP or UDP checksum can't be checked, because it also covers the other fragments.
    bool is_fragment = false;

    bytes rest() const { return within(packet, headers); }
    bytes segment() const { return within(within(packet, 0, length), headers); }
};

carrier carrier_in(const layer& outer);
layer tunnel_in(const carrier& ip);

}
