// Taking bytes apart and putting them together. Chip and host are both little-endian: a number is its bytes.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

namespace formats {

using bytes = std::span<const uint8_t>;

template <class Plain> auto bytes_of(Plain& value) {
    static_assert(std::is_trivially_copyable_v<Plain> && !std::is_pointer_v<Plain>);
    using byte = std::conditional_t<std::is_const_v<Plain>, const uint8_t, uint8_t>;
    return std::span<byte>(reinterpret_cast<byte*>(&value), sizeof value);
}

// Of all that a vector or a span holds.
template <class Row> auto bytes_of_row(Row&& row) {
    using plain = std::remove_pointer_t<decltype(row.data())>;
    static_assert(std::is_trivially_copyable_v<plain>);
    using byte = std::conditional_t<std::is_const_v<plain>, const uint8_t, uint8_t>;
    return std::span<byte>(reinterpret_cast<byte*>(row.data()), row.size() * sizeof(plain));
}

inline bytes bytes_in(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view text_in(bytes data) { return {reinterpret_cast<const char*>(data.data()), data.size()}; }

// Empty unless all of it lies inside.
inline bytes slice(bytes data, uint64_t offset, uint64_t size) {
    return offset <= data.size() && size <= data.size() - offset ? data.subspan(offset, size) : bytes{};
}

// For bytes from outside. Past the end it gives zeros and empty spans, and ok() stays false: ask once, at the end.
class reader {
public:
    explicit reader(bytes data) : rest(data) {}

    bytes take(uint64_t size) {
        const bytes taken = slice(rest, 0, size);
        whole = whole && taken.size() == size;
        rest = whole ? rest.subspan(size) : bytes{};
        return taken;
    }
    template <class Plain> Plain get() {
        Plain value{};
        const bytes taken = take(sizeof value);
        std::copy(taken.begin(), taken.end(), bytes_of(value).begin());
        return value;
    }
    uint16_t be16() { return __builtin_bswap16(get<uint16_t>()); }
    uint32_t be32() { return __builtin_bswap32(get<uint32_t>()); }

    size_t left() const { return rest.size(); }
    bool ok() const { return whole; }

private:
    bytes rest;
    bool whole = true;
};

// Zero unless all of it lies inside.
template <class Plain> Plain get(bytes data, uint64_t offset = 0) {
    return reader(slice(data, offset, sizeof(Plain))).get<Plain>();
}

// False, and nothing written, unless all of it lies inside.
template <class Plain> bool put(std::span<uint8_t> data, uint64_t offset, const Plain& value) {
    const bytes source = bytes_of(value);
    if (slice(data, offset, source.size()).empty()) return false;
    std::copy(source.begin(), source.end(), data.subspan(offset).begin());
    return true;
}

inline void append(std::vector<uint8_t>& data, bytes more) { data.insert(data.end(), more.begin(), more.end()); }
template <class Plain> void put(std::vector<uint8_t>& data, const Plain& value) { append(data, bytes_of(value)); }

// Between network order and ours, either way: put(frame, swapped(type)).
constexpr uint16_t swapped(uint16_t value) { return __builtin_bswap16(value); }
constexpr uint32_t swapped(uint32_t value) { return __builtin_bswap32(value); }

// Up to eight bytes as one number, the first of them highest: a MAC address as registers hold it.
inline uint64_t big_endian(bytes data) {
    uint64_t number = 0;
    for (const uint8_t byte : data) number = number << 8 | byte;
    return number;
}

// Each whole 32-bit word of DATA in the other byte order.
inline std::vector<uint8_t> swapped_words(bytes data) {
    std::vector<uint8_t> turned(data.begin(), data.end());
    for (size_t at = 0; at + 4 <= data.size(); at += 4) put(turned, at, swapped(get<uint32_t>(data, at)));
    return turned;
}

}
