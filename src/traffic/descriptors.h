// The descriptors by which the driver follows a packet through a ring, and the buffers that packets are received in.
#pragma once
#include "chip/lm_device.h"
#include "traffic/packet.h"
#include <deque>

struct lm_packet_t {
    uint32_t ring = 0;
    uint32_t size = 0;      // of the packet that is sent, or of what the buffer has got
    traffic::packet record; // being sent, or telling what was received

    // Of a transmit descriptor.
    uint32_t entries = 0;             // that it takes of the ring
    std::array<uint8_t, 8> dst_mac{}; // and the two bytes behind it

    // Of a receive or aggregation descriptor.
    std::span<uint8_t> buffer; // the chip reaches it at the same address
    uint16_t index = 0;        // of the entry that posted it
    uint8_t padding = 0;       // before the frame
    uint8_t agg_left = 0;      // aggregation buffers still to come
    bool is_void = false;      // it holds no whole frame
    uint32_t tpa_flags2 = 0;
    std::vector<lm_packet_t*> aggregation;
};

namespace traffic {

using packet_list = std::vector<lm_packet_t*>;

enum stall : uint32_t { no_descriptor = 1, no_entries = 2 };

// Those of one ring.
struct descriptors {
    std::vector<lm_packet_t> all;
    std::deque<lm_packet_t*> free_descq, active_descq; // active: handed to the chip, the oldest first
    std::deque<lm_packet_t*> aggregating, incomplete;  // waiting for their flow's end, and for aggregation buffers
    uint32_t stalls = 0; // why a transmit ring has refused packets since its last completion
};

}

// For every chain of the device, on its resource stack. 0, or -1 without memory.
int um_init_resc(lm_device& device);

int um_tx_avail(lm_device& device, uint32_t ring, uint32_t& avail); // free descriptors; -4: there is no such ring

inline constexpr uint32_t all_rings = 0xFFFFFFFF;
int um_tx_bd_reset(lm_device& device, uint32_t ring); // forgets what is under way; -1: there is no such ring
