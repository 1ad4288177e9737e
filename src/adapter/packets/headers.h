// The chip's parser: where a frame's headers lie. It reads nothing beyond the frame, and stops at what it doesn't know.
// With the tool it shares the protocols' numbers, and no code.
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
    enum Part { whole, first_fragment, later_fragment }; // of an IP datagram

    Kind kind = unknown;
    Part part = whole;
    bool roce = false;       // by its type; the header is that of IPv6
    size_t length_field = 0; // of an 802.3 header; 0: Ethernet II
    size_t network = 0, transport = 0, payload = 0;
    size_t end = 0; // as IP tells it: padding may follow, or the frame may be cut
    uint8_t protocol = 0;

    bool is_ip() const { return kind == ipv4 || kind == ipv6; }
    bool has_ports() const { return payload > transport && part != later_fragment; } // a whole TCP or UDP header
    formats::bytes addresses(formats::bytes frame) const;
};

size_t checksum_place(const Layer& ip); // of a TCP or UDP header

struct Headers {
    Layer tunnel, inner; // without a tunnel, only the latter
};

bool is_tpid(uint16_t type, uint16_t configured_tpid);
Headers parse(formats::bytes frame, uint16_t configured_tpid);

}
