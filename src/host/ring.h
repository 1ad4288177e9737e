#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

// Bytes on their way, first in, first out. One place stays empty: equal indexes mean an empty ring.
struct os_if_ring_t {
    static constexpr uint32_t size = 32768;

    uint32_t write = 0, read = 0;
    std::array<uint8_t, size> data;

    bool empty() const { return write == read; }

    // The room after the write index, and the bytes after the read index, up to where the ring wraps.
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
