// Stocking the receive rings with buffers, and finding the packets in their completions.
#pragma once
#include "traffic/descriptors.h"

// Hands a ring's free buffers to the chip, PACKET (if any) first; answers how many. IS_TPA: its aggregation ring.
uint32_t lm_post_buffers(lm_device& device, uint32_t ring, lm_packet_t* packet, bool is_tpa);
int lm_post_all_buffers(lm_device& device, uint32_t ring); // -1: there is no such receive ring

// Each appends what is complete to OUT, and stops at the first completion that is another's.
void lm_get_packets_rcvd(lm_device& device, uint32_t ring, uint32_t cmp_ring, traffic::packet_list& out);
void lm_get_packets_aggrd(lm_device& device, uint32_t ring, uint32_t agg_ring, uint32_t cmp_ring,
                          traffic::packet_list& out);
void lm_get_packets_aggrd_ejection(lm_device& device, uint32_t agg_ring, uint32_t cmp_ring, traffic::packet_list& out);

namespace traffic {

// A receive or an aggregation ring.
struct buffer_ring {
    descriptors& pool;
    lm_bd_chain_t& chain;
    uint32_t cid; // of its doorbell
};
buffer_ring buffer_ring_of(lm_device& device, uint32_t ring, bool is_tpa);

uint32_t agg_ring_of(const lm_device& device, uint32_t ring); // receive rings take turns at them; 0 without any

// Of the buffer at INDEX. It names its ring too, for several may share a completion ring.
constexpr uint32_t buffer_opaque(uint32_t ring, uint32_t index, bool is_tpa) {
    return ring << 16 | index | (is_tpa ? 0xF000 : 0xE000);
}
constexpr uint32_t ring_of_buffer(uint32_t opaque) { return opaque >> 16; }

}
