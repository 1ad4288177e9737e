#include "formats/frames/fields.h"
#include "formats/frames/network.h"
#include "formats/text.h"

namespace formats {

namespace {

void add_number(std::string& text, char separator, const char* shown, unsigned number) {
    if (!text.empty()) text += separator;
    text += format(shown, number);
}

}

void field_list::add(std::string name, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    entries.push_back({std::move(name), format_list(format, arguments)});
    va_end(arguments);
}

std::string mac_text(bytes address, const char* byte, char separator) {
    std::string text;
    for (size_t at = 0; at < header::mac; ++at) add_number(text, separator, byte, byte_at(address, at));
    return text;
}

std::string ipv6_text(bytes address) {
    std::string text;
    for (size_t at = 0; at < 16; at += 2) add_number(text, ':', "%04x", be16(address, at));
    return text;
}

}
