// A chip's rings: their ids, and which one sends the next packet.
#pragma once
#include "chip/lm_device.h"
#include <string_view>

// Ids, shared by all devices, of rings by their firmware type: 0 L2_CMPL, 1 TX, 2 RX, 3 ROCE_CMPL, 4 RX_AGG, 5 NQ.
int lm_hw_alloc_resource_id(const lm_device& device, uint8_t type, uint32_t& id); // the lowest; 1: none is left
int lm_hw_free_resource_id(uint8_t type, uint32_t id);                            // 1: it wasn't taken

namespace chip {
inline constexpr uint32_t ring_by_packet = 0xFFFF; // no ring is chosen: the packet says which
}

// For all devices: "FIX" sends by one ring, "RR" by each in turn, "PKT" leaves it to the packet. 1: no such type.
int lm_hwrm_set_tx_ring_type(std::string_view type, uint32_t fixed_ring);
uint32_t lm_hwrm_get_tx_ring_id(const lm_device& device); // or ring_by_packet
