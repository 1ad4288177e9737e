// Fields of records that are rows of 32-bit words: bit 0 is the lowest of the first word, and a field may cross words.
#pragma once
#include <cstdint>
#include <span>

namespace formats {

struct field {
    uint16_t low;
    uint8_t width; // up to 64
};

// Bits behind the last word read as 0 and aren't written. A value is cut to its field.
uint64_t get(std::span<const uint32_t> words, field where);
void set(std::span<uint32_t> words, field where, uint64_t value);

inline uint32_t get(uint32_t word, field where) { return static_cast<uint32_t>(get({&word, 1}, where)); }

}
