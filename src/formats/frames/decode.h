// A frame taken apart into its outermost headers, as views of its bytes.
#pragma once
#include "formats/frames/network.h"

namespace formats {

struct l2_kind {
    enum class framing { ethernet, raw, snap, other };

    const char* name;
    const char* title; // for people
    framing framed;
    uint8_t length, tags;
};

struct l2_header {
    const l2_kind* kind;
    uint16_t type; // of what follows; behind MPLS labels 0 when they don't tell
};

// A header that the frame lacks, or doesn't hold whole, is empty; what there is of it counts as payload.
struct l2_decoded_frame {
    l2_header l2;
    bytes frame;
    bytes arp, control;
    bytes ipv4, ip_options, ipv6;
    uint8_t protocol = 0;
    bytes tcp, tcp_options, udp;
    bytes payload;
};

bool is_tpid(uint16_t type);
l2_header l2_parse_l2_header(bytes frame);
l2_decoded_frame l2_main_decode_frame(bytes frame);

}
