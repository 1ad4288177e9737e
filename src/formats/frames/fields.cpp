#include "formats/frames/fields.h"
#include "formats/frames/network.h"
#include <cstdarg>
#include <cstdio>

namespace formats {

namespace {

void add_number(std::string& text, char separator, const char* format, unsigned number) {
    char digits[8];
    std::snprintf(digits, sizeof digits, format, number);
    if (!text.empty()) text += separator;
    text += digits;
}

}

void field_list::add(std::string name, const char* format, ...) {
    char value[1024]; // the longest is a list of 33 addresses
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(value, sizeof value, format, arguments);
    va_end(arguments);
    entries.push_back({std::move(name), value});
}

std::string mac_text(bytes address, const char* byte, char separator) {
    std::string text;
    for (size_t at = 0; at < 6; ++at) add_number(text, separator, byte, byte_at(address, at));
    return text;
}

std::string ipv6_text(bytes address) {
    std::string text;
    for (size_t at = 0; at < 16; at += 2) add_number(text, ':', "%04x", be16(address, at));
    return text;
}

}
