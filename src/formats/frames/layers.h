// The way through a frame: over IP headers and their extensions, and into tunnels.
#pragma once
#include "formats/frames/network.h"

namespace formats {

// A frame, or a packet of one of the IP versions.
struct layer {
    uint16_t type = 0; // ether::bridged, ipv4 or ipv6; 0: nothing
    bytes data;
    const char* tunnel = nullptr; // that carried it
};

// An IP packet, and what follows its own headers.
struct carrier {
    bytes packet; // empty: there is none
    uint8_t protocol = protocol::none;
    size_t headers = 0, length = 0; // the length that it claims
    bool is_ipv6 = false;
    bool is_fragment = false; // the checksum of what it carries covers the other fragments too

    bytes rest() const { return within(packet, headers); }
    bytes segment() const { return within(within(packet, 0, length), headers); }
};

carrier carrier_in(const layer& outer);
layer tunnel_in(const carrier& ip);

}
