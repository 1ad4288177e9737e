#include "linux/open_line.h"

namespace platform {

void OpenLine::add(char byte) {
    if (byte == '\n' || byte == '\r') {
        characters.clear();
        at = 0;
    } else if (byte == '\b') {
        if (at > 0) --at;
    } else if ((byte & 0xC0) == 0x80) { // a later byte of a UTF-8 character
        if (at > 0) characters[at - 1] += byte;
    } else if (static_cast<unsigned char>(byte) >= ' ') {
        if (at == characters.size()) characters.emplace_back();
        characters[at++] = byte;
    }
}

std::string OpenLine::text() const {
    std::string shown;
    for (const std::string& character : characters) shown += character;
    return shown.append(characters.size() - at, '\b');
}

}
