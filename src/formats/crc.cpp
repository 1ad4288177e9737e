#include "formats/crc.h"
#include <array>
#include <zlib.h>

namespace formats {

uint32_t crc32(bytes data, uint32_t before) {
    if (data.empty()) return before; // with a null pointer, zlib would return the start value instead
    return static_cast<uint32_t>(crc32_z(before, data.data(), data.size()));
}

uint32_t crc32_register(uint32_t before, bytes data) { return ~crc32(data, ~before); }

uint32_t crc32_register(uint32_t before, std::span<const uint32_t> words) {
    std::array<uint32_t, 1024> ordered;
    while (!words.empty()) {
        const auto some = words.first(std::min(words.size(), ordered.size()));
        std::transform(some.begin(), some.end(), ordered.begin(), [](uint32_t word) { return swapped(word); });
        before = crc32_register(before, bytes_of(ordered).first(some.size_bytes()));
        words = words.subspan(some.size());
    }
    return before;
}

bool is_sealed(bytes data) {
    return data.size() >= 4 && get<uint32_t>(data.last(4)) == crc32(data.first(data.size() - 4));
}

void seal(std::span<uint8_t> data) {
    if (data.size() >= 4) put(data.last(4), 0, crc32(data.first(data.size() - 4)));
}

}
