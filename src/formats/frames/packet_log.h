// A frame written down in a file: "[60] 0xff, 0xff, /* a comment */ 0x02, ...".
#pragma once
#include "formats/bytes.h"

namespace formats {

struct packet_log {
    uint32_t length = 0;        // as announced
    std::vector<uint8_t> start; // the frame's first bytes, or all of them
    const char* fault = nullptr;
};

packet_log read_packet_log(std::string_view text);

}
