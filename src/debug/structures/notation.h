// The short notation in which the layouts name values and groups of bits.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace debug {

// Of NAMES such as "0=OFF 1=ON".
struct naming {
    std::string_view name; // empty when the value has none
    size_t longest = 0;
};
naming name_in(std::string_view names, int64_t value);

struct bit_group {
    std::string_view title; // "LINK(2:2)"
    std::string_view names;
    uint32_t mask;
    bool ends_line;

    uint32_t of(uint64_t value) const { return static_cast<uint32_t>(value & mask) >> __builtin_ctz(mask); }
};
std::vector<bit_group> bit_groups(const char* groups); // none for null

}
