#include "formats/frames/packet_log.h"
#include "formats/text.h"

namespace formats {

namespace {

std::string_view behind(std::string_view text, std::string_view mark) {
    const size_t at = text.find(mark);
    return at == text.npos ? "" : text.substr(at + mark.size());
}

}

packet_log read_packet_log(std::string_view text) {
    packet_log log;
    text = behind(text, "[");
    if (text.find(']') == text.npos || !number_in_base(text.substr(0, text.find(']')), 10, log.length))
        return {.fault = "the packet's length in brackets is missing, such as [60]"};

    for (text = behind(text, "]"); !text.empty();) {
        if (text.starts_with("/*")) {
            text = behind(text.substr(2), "*/");
        } else if (text.starts_with("0x")) {
            uint32_t byte;
            if (text.size() < 4 || !number_in_base(text.substr(2, 2), 16, byte))
                return {.fault = "a byte must have two hexadecimal digits, such as 0x0A"};
            if (log.start.size() == log.length)
                return {.fault = "the packet has more bytes than its length in brackets"};
            log.start.push_back(static_cast<uint8_t>(byte));
            text.remove_prefix(4);
        } else {
            text.remove_prefix(1);
        }
    }
    return log;
}

}
