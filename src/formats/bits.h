// Reads and writes bit fields in an array of 32-bit words. Bit 0 is the lowest bit of the first word, and a field may
// begin in one word and end in the next.
#pragma once
#include <cstdint>
#include <span>

namespace formats {

struct field {
    uint16_t low;
    uint8_t width; // up to 64
};

// Bits after the last word read as 0, and writing them has no effect. If VALUE has more bits than the field, set()
// drops the highest ones.
uint64_t get(std::span<const uint32_t> words, field where);
void set(std::span<uint32_t> words, field where, uint64_t value);

inline uint32_t get(uint32_t word, field where) { return static_cast<uint32_t>(get({&word, 1}, where)); }

}
