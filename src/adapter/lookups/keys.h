// Forms the keys that a classification engine searches its tables for. A key is a string of bits that contains some of
// the frame's fields. The first bit of a key is the highest bit of its first byte.
#pragma once
#include "adapter/lookups/facts.h"
#include <span>

namespace adapter {

// One field of a key.
struct KeyPart {
    Fact fact;
    uint16_t first; // number of bits before this part
    uint8_t width;
    uint8_t field = 0; // in an exact-match key: the bit of the profile's mask that includes this part
};

struct KeyLayout {
    uint16_t bits = 0; // 0 if there is no such key
    std::span<const KeyPart> parts{};
};
KeyLayout exact_key_layout(uint32_t type, bool wide_interfaces);
KeyLayout wildcard_key_layout(uint32_t type); // the key fills whole slices of 80 bits, the highest slice first

inline constexpr uint32_t all_fields = 0x3FF;

// Writes the lowest WIDTH bits of VALUE into KEY. FIRST is the number of bits before them.
template <size_t size> void put_bits(std::array<uint8_t, size>& key, size_t first, size_t width, uint64_t value) {
    for (size_t bit = first + width; bit-- > first; value >>= 1) {
        const auto mask = static_cast<uint8_t>(0x80 >> bit % 8);
        key[bit / 8] = static_cast<uint8_t>(value & 1 ? key[bit / 8] | mask : key[bit / 8] & ~mask);
    }
}

// Returns a key of SIZE bytes. The first byte is the profile's number. FIELDS has a bit for each part of the key: a
// part whose bit isn't set is filled with zeros.
template <size_t size>
std::array<uint8_t, size> form_key(const KeyLayout& layout, uint8_t profile, const Facts& facts,
                                   uint32_t fields = all_fields) {
    std::array<uint8_t, size> key{profile};
    for (const KeyPart& part : layout.parts)
        put_bits(key, part.first, part.width, fields >> part.field & 1 ? facts[part.fact] : 0);
    return key;
}

}
