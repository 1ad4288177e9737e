// The driver's own records of the packets in a ring, one for each packet. (The chip reads other descriptors, which are
// in the ring itself.) The record of a received packet also has a buffer, into which the chip writes the frame. If a
// frame is larger than the buffer, it continues in the buffers of an aggregation ring.
#pragma once
#include "chip/lm_device.h"
#include "traffic/packet.h"
#include <deque>

struct lm_packet_t {
    uint32_t ring = 0;
    uint32_t size = 0;      // the size of the packet that is sent, or the number of bytes that the buffer has received
    traffic::packet record; // the packet that is being sent, or that was received

    // These members are only used for sending.
    uint32_t entries = 0;             // the number of ring entries that the packet takes
    std::array<uint8_t, 8> dst_mac{}; // the destination address and the two bytes after it

    // These members are only used in receive and aggregation rings.
    std::span<uint8_t> buffer; // the chip writes into it
    uint16_t index = 0;        // the index of the ring entry that gave the buffer to the chip
    uint8_t padding = 0;       // the number of bytes before the frame
    uint8_t agg_left = 0;      // the number of aggregation buffers that are still missing
    bool is_void = false;      // the buffer doesn't hold a complete frame
    uint32_t tpa_flags2 = 0;
    std::vector<lm_packet_t*> aggregation;
};

namespace traffic {

using packet_list = std::vector<lm_packet_t*>;

enum stall : uint32_t { no_descriptor = 1, no_entries = 2 };

// All descriptors of one ring.
struct descriptors {
    std::vector<lm_packet_t> all;
    std::deque<lm_packet_t*> free_descq, active_descq; // active: handed to the chip, the oldest first
    // Received packets that aren't complete. Those in aggregating wait for the end of their flow, and those in
    // incomplete wait for their aggregation buffers.
    std::deque<lm_packet_t*> aggregating, incomplete;
    uint32_t stalls = 0; // why the transmit ring has refused packets since its last completion; 0 if it hasn't
};

}

// Creates the descriptors and buffers for all rings of the device. They are freed together with the driver's resources.
// Returns 0, or -1 if memory runs out.
int um_init_resc(lm_device& device);

// AVAIL receives the number of free descriptors. Returns 0, or -4 if there is no such ring.
int um_tx_avail(lm_device& device, uint32_t ring, uint32_t& avail);

inline constexpr uint32_t all_rings = 0xFFFFFFFF;
// Forgets the packets that are being sent on this ring, or on all rings. Returns 0, or -1 if there is no such ring.
int um_tx_bd_reset(lm_device& device, uint32_t ring);
