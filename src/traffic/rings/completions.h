// Reading the completion rings, and ringing doorbells. A ring that isn't in use holds nothing.
#pragma once
#include "chip/lm_device.h"
#include "traffic/rings/chain.h"
#include <optional>

bool lm_get_interrupt_status(const lm_device& device, uint32_t ring); // an entry waits; all_rings: on any
bool lm_is_rx_completion(const lm_device& device, cmpl_type type, uint32_t ring);
bool lm_is_hwrm_completion(const lm_device& device, uint32_t ring);
bool lm_is_tx_completion(const lm_device& device, uint32_t ring, uint32_t& tx_ring);
std::optional<completion> lm_get_hwrm_record(lm_device& device, uint32_t ring);

void lm_ring_doorbell(lm_device& device, uint32_t cid, uint32_t offset, uint32_t value);
void lm_cmp_ring_arm(lm_device& device, uint32_t ring);

namespace traffic {

// Of a ring on which an entry waits.
completion next_completion(const lm_device& device, uint32_t ring);
completion take_completion(lm_device& device, uint32_t ring);

// The second entry of a completion becomes valid by itself. Until it is, neither is taken.
struct completion_pair {
    completion head;
    completion_tail tail;
};
bool has_two_entries(const completion& head);
bool has_second_entry(const lm_device& device, uint32_t ring);
std::optional<completion_pair> take_pair(lm_device& device, uint32_t ring);

void acknowledge(lm_device& device, uint32_t ring);               // what was taken; the interrupt stays off
void ring_twice(lm_device& device, uint32_t cid, uint32_t value); // as the chip wants a producer told

// What a script or the adapter can cause is told and counted, and the program goes on.
void debug_break(lm_device& device, const char* message, host::trace_point at = trace_error);

}
