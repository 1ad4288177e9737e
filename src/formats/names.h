// Tables that give codes their names.
#pragma once
#include <cstdint>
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

}
