// The descriptors by which the driver follows a packet through a ring, and the buffers that packets are received in.
#pragma once
#include "chip/lm_device.h"
#include <deque>

struct lm_packet_t {
    uint32_t ring = 0;
    std::span<uint8_t> buffer; // of a receive or aggregation descriptor; the chip reaches it at the same address
};

namespace traffic {

// Those of one ring.
struct descriptors {
    std::vector<lm_packet_t> all;
    std::deque<lm_packet_t*> free_descq, active_descq; // active: handed to the chip, the oldest first
};

}

// For every chain of the device, on its resource stack. 0, or -1 without memory.
int um_init_resc(lm_device& device);

int um_tx_avail(lm_device& device, uint32_t ring, uint32_t& avail); // free descriptors; -4: there is no such ring

inline constexpr uint32_t all_rings = 0xFFFFFFFF;
int um_tx_bd_reset(lm_device& device, uint32_t ring); // forgets what is under way; -1: there is no such ring
