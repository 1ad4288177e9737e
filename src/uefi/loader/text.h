// The program's texts are UTF-8. Those of the firmware have 16 bits for each character.
#pragma once
#include "uefi/loader/loader.h"

namespace uefi {

class Utf8Reader {
public:
    // Returns the character that ends with BYTE, or 0 if the character isn't complete yet. The firmware has no
    // characters above 0xFFFF, and shows a question mark for each of them.
    CHAR16 add(char byte) {
        const auto bits = static_cast<uint8_t>(byte);
        if ((bits & 0xC0) == 0x80 && missing > 0) {
            character = character << 6 | (bits & 0x3F);
            --missing;
        } else {
            missing = bits < 0xC0 ? 0 : bits < 0xE0 ? 1 : bits < 0xF0 ? 2 : 3;
            character = missing == 0 ? bits : bits & (0x3F >> missing);
        }
        if (missing > 0) return 0;
        return character > 0xFFFF ? u'?' : static_cast<CHAR16>(character);
    }

private:
    uint32_t character = 0;
    int missing = 0;
};

// Writes the character to TEXT, as 1 to 3 bytes. Returns the place after it.
inline char* add_utf8(char* text, CHAR16 character) {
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

}
