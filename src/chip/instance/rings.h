// Chooses the ids of a chip's rings, and the ring that sends the next packet.
#pragma once
#include "chip/lm_device.h"
#include <string_view>

// Takes the lowest free id for a ring, from ids that all devices share. TYPE is a type of ring in the firmware's
// numbering: 0 L2_CMPL, 1 TX, 2 RX, 3 ROCE_CMPL, 4 RX_AGG, 5 NQ. But the driver passes 2 for its transmit rings, and 3
// for its receive rings. Returns 0, or 1 if no id is free.
int lm_hw_alloc_resource_id(const lm_device& device, uint8_t type, uint32_t& id);
// Makes the id of a ring free again. Returns 0, or 1 if the id wasn't taken.
int lm_hw_free_resource_id(uint8_t type, uint32_t id);

namespace chip {
inline constexpr uint32_t ring_by_packet = 0xFFFF; // there is no fixed ring: the packet names the ring that sends it
}

// Sets for all devices which ring sends a packet. "FIX": always FIXED_RING. "RR": each ring in turn. "PKT": the ring
// that the packet names. Returns 0, or 1 if TYPE is none of these.
int lm_hwrm_set_tx_ring_type(std::string_view type, uint32_t fixed_ring);
// Returns the ring that sends the next packet, or ring_by_packet.
uint32_t lm_hwrm_get_tx_ring_id(const lm_device& device);
