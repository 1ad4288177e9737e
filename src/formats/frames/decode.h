// Divides a frame into its headers and its payload, without copying it. Only the outermost headers are decoded, not
// those inside a tunnel.
#pragma once
#include "formats/frames/network.h"

namespace formats {

struct l2_kind {
    enum class framing { ethernet, raw, snap, other };

    const char* name;
    const char* title; // the name that is printed
    framing framed;
    uint8_t length, tags;
};

struct l2_header {
    const l2_kind* kind;
    uint16_t type; // the EtherType of what follows; 0 if it is unknown after MPLS labels
};

// If the frame doesn't contain a header, or contains only a part of it, the header's span is empty. The part that
// exists then belongs to the payload.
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
