// The chip's parser: it finds where the headers of a frame begin. It never reads beyond the frame, and stops at a
// header that it doesn't know. It shares the numbers of the network protocols with the tool, but no code, so that a
// mistake in the tool's parser is noticed.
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
    bool roce = false;       // known by the EtherType; the header itself is an IP header
    size_t length_field = 0; // place of the length field in an 802.3 header; 0 for Ethernet II
    size_t network = 0, transport = 0, payload = 0;
    size_t end = 0; // end of the datagram by its length field: padding may follow, or the frame may be cut off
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
// Takes each fragment for a whole datagram: a driver that asks for the checksums or segments of a fragment gets them.
Headers parse_for_offloads(formats::bytes frame, uint16_t configured_tpid);

}
