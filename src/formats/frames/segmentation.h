// Finds the headers of a TCP frame that the adapter has to repeat in each segment when it divides the frame into
// segments.
#pragma once
#include "formats/bytes.h"

namespace formats {

struct segment_headers {
    uint32_t length = 0; // from the start of the frame to the end of the TCP header
    bool ipv6 = false;   // whether the IP header directly before the TCP header is IPv6
    bool in_tunnel = false, in_ipv4_tunnel = false;
    const char* fault = nullptr; // an error message, or null if the adapter can segment the frame
};

segment_headers find_segment_headers(bytes frame);

}
