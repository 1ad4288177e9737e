// Reads the completion rings, in which the chip reports what it has finished, and writes to the doorbells, the
// registers that tell the chip of new entries. A ring that isn't in use counts as empty.
#pragma once
#include "chip/lm_device.h"
#include "traffic/rings/chain.h"
#include <optional>

// Returns whether an entry waits in this ring, or in any ring if RING is all_rings.
bool lm_get_interrupt_status(const lm_device& device, uint32_t ring);
bool lm_is_rx_completion(const lm_device& device, cmpl_type type, uint32_t ring);
bool lm_is_hwrm_completion(const lm_device& device, uint32_t ring);
bool lm_is_tx_completion(const lm_device& device, uint32_t ring, uint32_t& tx_ring);
std::optional<completion> lm_get_hwrm_record(lm_device& device, uint32_t ring);

void lm_ring_doorbell(lm_device& device, uint32_t cid, uint32_t offset, uint32_t value);
void lm_cmp_ring_arm(lm_device& device, uint32_t ring);

namespace traffic {

// Call these only if an entry waits in the ring.
completion next_completion(const lm_device& device, uint32_t ring);
completion take_completion(lm_device& device, uint32_t ring);

// Some completions consist of two entries, and the second entry may arrive later than the first. take_pair waits for
// the second entry. If the second entry doesn't arrive, take_pair leaves the first one in the ring and returns nothing.
struct completion_pair {
    completion head;
    completion_tail tail;
};
bool has_two_entries(const completion& head);
bool has_second_entry(const lm_device& device, uint32_t ring);
std::optional<completion_pair> take_pair(lm_device& device, uint32_t ring);

// Tells the chip which entries were taken, and leaves the interrupt off.
void acknowledge(lm_device& device, uint32_t ring);
// Writes VALUE to the doorbell twice, because the chip requires this for a producer index.
void ring_twice(lm_device& device, uint32_t cid, uint32_t value);

// Reports MESSAGE and counts it. This is for errors that a script or the adapter can cause, so the program continues.
void debug_break(lm_device& device, const char* message, host::trace_point at = trace_error);

}
