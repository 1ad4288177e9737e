// The program's texts are UTF-8. Those of the firmware have 16 bits for each character.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace uefi {

class Utf8Reader {
public:
    // Returns the character that ends with BYTE, or 0 if the character isn't complete yet. The firmware has no
    // characters above 0xFFFF. Each of them becomes a question mark.
    uint16_t add(char byte) {
        const auto bits = static_cast<uint8_t>(byte);
        if ((bits & 0xC0) == 0x80 && missing > 0) {
            character = character << 6 | (bits & 0x3F);
            --missing;
        } else {
            missing = bits < 0xC0 ? 0 : bits < 0xE0 ? 1 : bits < 0xF0 ? 2 : 3;
            character = missing == 0 ? bits : bits & (0x3F >> missing);
        }
        if (missing > 0) return 0;
        return character > 0xFFFF ? uint16_t{'?'} : static_cast<uint16_t>(character);
    }

private:
    uint32_t character = 0;
    int missing = 0;
};

// Converts TEXT from UTF-8 to the firmware's characters, and adds a zero. Returns false if RESULT is too short.
inline bool read_utf8(const char* text, std::span<uint16_t> result) {
    Utf8Reader reader;
    size_t length = 0;
    for (; *text; ++text) {
        if (length + 1 == result.size()) return false;
        if (const uint16_t character = reader.add(*text)) result[length++] = character;
    }
    result[length] = 0;
    return true;
}

constexpr size_t longest_utf8 = 3; // the most bytes that a character of the firmware needs in UTF-8

// Writes the character to TEXT as UTF-8. Returns the place after it.
inline char* write_utf8(char* text, uint16_t character) {
    if (character < 0x80) {
        *text++ = static_cast<char>(character);
        return text;
    }
    if (character < 0x800) {
        *text++ = static_cast<char>(0xC0 | character >> 6);
    } else {
        *text++ = static_cast<char>(0xE0 | character >> 12);
        *text++ = static_cast<char>(0x80 | (character >> 6 & 0x3F));
    }
    *text++ = static_cast<char>(0x80 | (character & 0x3F));
    return text;
}

inline size_t length(const uint16_t* text) {
    size_t count = 0;
    while (text[count] != 0) ++count;
    return count;
}

}
