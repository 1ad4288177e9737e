// The headers that each segment repeats when the adapter cuts a TCP frame.
#pragma once
#include "formats/bytes.h"

namespace formats {

struct segment_headers {
    uint32_t length = 0; // from the frame's start to the end of the TCP header
    bool ipv6 = false;   // right around TCP
    bool in_tunnel = false, in_ipv4_tunnel = false;
    const char* fault = nullptr; // why the frame can't be cut
};

segment_headers find_segment_headers(bytes frame);

}
