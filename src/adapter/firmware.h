// The adapter's firmware, as far as its request channel shows it.
#pragma once
#include "formats/hwrm.h"
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>

namespace adapter {

struct Chip;

enum class resource { completion_ring, transmit_ring, receive_ring, ring_group, vnic, rss_context, l2_filter, count };

class Firmware {
public:
    explicit Firmware(Chip& board) : chip(board) {}

    // The request of a function, as it lies in its window; the response goes to the host's memory.
    void request(uint8_t function, std::span<const std::byte, hwrm_window_size> window);

    int64_t take(resource kind, uint8_t function); // the lowest free id; -1: none
    bool give(resource kind, uint64_t id);
    void give_all(uint8_t function);

private:
    Chip& chip;
    std::map<uint64_t, uint8_t> owners[static_cast<size_t>(resource::count)]; // the function that has an id
};

}
