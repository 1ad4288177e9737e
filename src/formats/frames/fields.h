// Names with their values as texts: what a dump tells, and what a check found.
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

// Addresses as people write them. BYTE is the format of one byte of a MAC address.
std::string mac_text(bytes address, const char* byte = "%02x", char separator = ':');
std::string ipv6_text(bytes address);

}
