// Finds the name of a code in a table.
#pragma once
#include <cstdint>
#include <iterator>
#include <span>

namespace formats {

struct code_name {
    uint32_t code;
    const char* name;
};

constexpr const char* name_of(std::span<const code_name> table, uint32_t code, const char* otherwise) {
    for (const code_name& known : table) {
        if (known.code == code) return known.name;
    }
    return otherwise;
}

// Returns whether the codes of a table are in rising order. A static_assert with this function finds codes that are
// listed twice or in the wrong place.
constexpr bool in_order(const auto& table, auto code) {
    for (size_t i = 1; i < std::size(table); ++i) {
        if (table[i].*code <= table[i - 1].*code) return false;
    }
    return true;
}

}
