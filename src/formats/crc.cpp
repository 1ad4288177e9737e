#include "formats/crc.h"
#include <zlib.h>

namespace formats {

uint32_t crc32(bytes data, uint32_t before) {
    if (data.empty()) return before; // with a null pointer, zlib would return the start value instead
    return static_cast<uint32_t>(crc32_z(before, data.data(), data.size()));
}

bool is_sealed(bytes data) {
    return data.size() >= 4 && get<uint32_t>(data.last(4)) == crc32(data.first(data.size() - 4));
}

void seal(std::span<uint8_t> data) {
    if (data.size() >= 4) put(data.last(4), 0, crc32(data.first(data.size() - 4)));
}

}
