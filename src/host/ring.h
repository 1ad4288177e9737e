#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

// A buffer for bytes, first in, first out. One byte always stays free, so that equal indexes mean an empty buffer.
struct os_if_ring_t {
    static constexpr uint32_t size = 32768;

    uint32_t write = 0, read = 0;
    std::array<uint8_t, size> data;

    bool empty() const { return write == read; }

    // The free room after the write index, and the bytes after the read index. Both end where the buffer starts again.
    std::span<uint8_t> room() {
        const uint32_t free = (read - write - 1) % size;
        return std::span(data).subspan(write, std::min(free, size - write));
    }
    std::span<const uint8_t> waiting() const {
        return std::span(data).subspan(read, std::min((write - read) % size, size - read));
    }
    void put(size_t count) { write = (write + static_cast<uint32_t>(count)) % size; }
    void take(size_t count) { read = (read + static_cast<uint32_t>(count)) % size; }
};
