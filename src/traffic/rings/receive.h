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

uint32_t agg_ring_of(const lm_device& device, uint32_t ring); // receive rings take turns at them; 0 without any

}
