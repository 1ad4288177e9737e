// Gives free buffers to the receive rings, and finds the received packets by the completions of these rings.
#pragma once
#include "traffic/descriptors.h"

// Hands the free buffers of a ring to the chip, and returns their number. If PACKET isn't null, its buffer is added
// first. If IS_TPA is true, RING is the number of an aggregation ring.
uint32_t lm_post_buffers(lm_device& device, uint32_t ring, lm_packet_t* packet, bool is_tpa);
int lm_post_all_buffers(lm_device& device, uint32_t ring); // returns 0, or -1 if there is no such receive ring

// Each of these functions appends to OUT the buffers that the chip has finished: those of received packets, of
// aggregated packets, or of records with the counters of flows. It never goes past a completion that another function
// has to handle.
void lm_get_packets_rcvd(lm_device& device, uint32_t ring, uint32_t cmp_ring, traffic::packet_list& out);
void lm_get_packets_aggrd(lm_device& device, uint32_t ring, uint32_t agg_ring, uint32_t cmp_ring,
                          traffic::packet_list& out);
void lm_get_packets_aggrd_ejection(lm_device& device, uint32_t agg_ring, uint32_t cmp_ring, traffic::packet_list& out);

namespace traffic {

// Returns the aggregation ring that this receive ring uses, or 0 if there is none. Several receive rings may share one.
uint32_t agg_ring_of(const lm_device& device, uint32_t ring);

}
