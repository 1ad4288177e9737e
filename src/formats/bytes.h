// Converts numbers and structures to bytes, and back. The adapter's chip and the host both store the lowest byte of a
// number first, so numbers are copied as they are.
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

// Returns the bytes of all elements of a vector, an array or a span.
template <class Row> auto bytes_of_row(Row&& row) {
    using plain = std::remove_pointer_t<decltype(row.data())>;
    static_assert(std::is_trivially_copyable_v<plain>);
    using byte = std::conditional_t<std::is_const_v<plain>, const uint8_t, uint8_t>;
    return std::span<byte>(reinterpret_cast<byte*>(row.data()), row.size() * sizeof(plain));
}

inline bytes bytes_in(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view text_in(bytes data) { return {reinterpret_cast<const char*>(data.data()), data.size()}; }

// Returns SIZE bytes of DATA, beginning at OFFSET. If DATA has fewer bytes there, returns an empty span.
inline bytes slice(bytes data, uint64_t offset, uint64_t size) {
    return offset <= data.size() && size <= data.size() - offset ? data.subspan(offset, size) : bytes{};
}

// Reads data from outside, such as files, one value after the other. After the end of the data, it returns zeros and
// empty spans, and ok() stays false. So it is enough to call ok() once, after the last value.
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

// Returns the value that is stored at OFFSET, or 0 if DATA ends before the end of the value.
template <class Plain> Plain get(bytes data, uint64_t offset = 0) {
    return reader(slice(data, offset, sizeof(Plain))).get<Plain>();
}

// Writes VALUE to DATA at OFFSET. If DATA is too short for the complete value, nothing is written, and false is
// returned.
template <class Plain> bool put(std::span<uint8_t> data, uint64_t offset, const Plain& value) {
    const bytes source = bytes_of(value);
    if (slice(data, offset, source.size()).empty()) return false;
    std::copy(source.begin(), source.end(), data.subspan(offset).begin());
    return true;
}

inline void append(std::vector<uint8_t>& data, bytes more) { data.insert(data.end(), more.begin(), more.end()); }
template <class Plain> void put(std::vector<uint8_t>& data, const Plain& value) { append(data, bytes_of(value)); }

// Converts a number from the byte order of networks to that of the host, or back: put(frame, swapped(type)).
constexpr uint16_t swapped(uint16_t value) { return __builtin_bswap16(value); }
constexpr uint32_t swapped(uint32_t value) { return __builtin_bswap32(value); }

// Returns up to eight bytes as one number, with the first byte as the highest. The chip's registers contain a MAC
// address in this form.
inline uint64_t big_endian(bytes data) {
    uint64_t number = 0;
    for (const uint8_t byte : data) number = number << 8 | byte;
    return number;
}

// Returns DATA with the four bytes of each 32-bit word in reverse order. Up to three bytes after the last complete word
// stay as they are.
inline std::vector<uint8_t> swapped_words(bytes data) {
    std::vector<uint8_t> turned(data.begin(), data.end());
    for (size_t at = 0; at + 4 <= data.size(); at += 4) put(turned, at, swapped(get<uint32_t>(data, at)));
    return turned;
}

}
