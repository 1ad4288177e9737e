// A list of names with their values as texts. The description of a frame and the result of a check have this form.
#pragma once
#include "formats/bytes.h"
#include <string>

namespace formats {

struct field_list {
    struct entry {
        std::string name, value;
    };
    std::vector<entry> entries;

    void add(std::string name, const char* format, ...) __attribute__((format(printf, 3, 4)));
};

// Return a MAC address or an IPv6 address as people write it. BYTE is the printf format for one byte of a MAC address.
std::string mac_text(bytes address, const char* byte = "%02x", char separator = ':');
std::string ipv6_text(bytes address);

}
