// Reads a frame from a text file. The file contains the frame's length and its bytes, for example:
//   [60] 0xff, 0xff, /* a comment */ 0x02, ...
#pragma once
#include "formats/bytes.h"

namespace formats {

struct packet_log {
    uint32_t length = 0;        // the number in brackets
    std::vector<uint8_t> start; // all bytes that the file contains, which may be fewer than LENGTH
    // Contains an error message, or null if the text is valid.
    const char* fault = nullptr;
};

packet_log read_packet_log(std::string_view text);

}
