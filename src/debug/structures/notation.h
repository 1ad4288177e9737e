// Parses the short notation in which the layouts of the firmware's structures name values and groups of bits.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace debug {

// The result of the function name_in, which looks for a value's name in a text such as "0=OFF 1=ON". LONGEST is the
// length of the longest name in this text, so that names can be printed in a column.
struct naming {
    std::string_view name; // empty if the value has no name
    size_t longest = 0;
};
naming name_in(std::string_view names, int64_t value);

struct bit_group {
    std::string_view title; // such as "LINK(2:2)"
    std::string_view names;
    uint32_t mask;
    bool ends_line;

    uint32_t of(uint64_t value) const { return static_cast<uint32_t>(value & mask) >> __builtin_ctz(mask); }
};
std::vector<bit_group> bit_groups(const char* groups); // no groups if GROUPS is null

}
