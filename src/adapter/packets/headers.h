// The chip's parser, which finds where the headers of a frame begin. The parser never reads beyond the end of the
// frame, and parses no further than a header that it doesn't know. It uses the same protocol numbers as the tool, but
// none of the tool's code, so that a mistake in the tool's parser is noticed.
#pragma once
#include "formats/frames/network.h"

namespace adapter {

namespace header = formats::header;
namespace protocol = formats::protocol;

using Frame = std::vector<uint8_t>;

inline void set_word(Frame& frame, size_t at, size_t value) {
    formats::put(frame, at, formats::swapped(static_cast<uint16_t>(value)));
}

enum Cast : size_t { unicast, multicast, broadcast };
Cast cast_of(formats::bytes frame);

struct Layer {
    enum Kind { unknown, ipv4, ipv6, fcoe, ptp, arp };
    enum Part { whole, first_fragment, later_fragment }; // which part of an IP datagram the frame holds

    Kind kind = unknown;
    Part part = whole;
    bool roce = false;       // the EtherType is that of RoCE; the header after it is an IP header
    size_t length_field = 0; // place of the length field in an 802.3 header; 0 for Ethernet II
    size_t network = 0, transport = 0, payload = 0;
    size_t end = 0; // end of the datagram by its length field; the frame may be longer (padding) or shorter (cut off)
    uint8_t protocol = 0;

    bool is_ip() const { return kind == ipv4 || kind == ipv6; }
    // Whether the frame holds a whole TCP or UDP header.
    bool has_ports() const { return payload > transport && part != later_fragment; }
    formats::bytes addresses(formats::bytes frame) const;
};

size_t checksum_place(const Layer& ip); // Returns the place of the checksum in a TCP or UDP header.

struct Headers {
    Layer tunnel, inner; // a frame without a tunnel has only `inner`
};

bool is_tpid(uint16_t type, uint16_t configured_tpid);
Headers parse(formats::bytes frame, uint16_t configured_tpid);
// Like parse(), but treats each IP fragment as a complete datagram. So a driver can ask the chip for the checksums or
// the segmentation of a fragment.
Headers parse_for_offloads(formats::bytes frame, uint16_t configured_tpid);

}
