#include "traffic/rings/completions.h"
#include "host/time.h"
#include "traffic/rings/transmit.h"
#include "traffic/state.h"
#include <atomic>

using namespace traffic;

namespace {

// Returns whether the chip has written this entry since the host read it last. Entries are never cleared. Instead, the
// chip inverts a bit of the entries, the phase, each time that it begins again at the ring's start.
bool is_new(const uint8_t* entry, uint32_t passes_done) {
    const uint8_t phase = entry[phase_byte];
    std::atomic_thread_fence(std::memory_order_acquire); // the chip writes the phase last, so it must be read first
    return (phase ^ passes_done) & 1;
}

bool holds_work(const lm_bd_chain_t& chain) { return chain.bd_chain_virt && is_new(chain.next_bd, chain.wrap_cnt); }

const uint8_t* take_entry(lm_device& device, uint32_t ring) {
    lm_bd_chain_t& chain = device.rings.cmp[ring];
    ++state_of(device).entries_taken;
    lm_bd_chain_bd_produced(chain);
    return lm_bd_chain_consume_bd(chain);
}

}

bool lm_get_interrupt_status(const lm_device& device, uint32_t ring) {
    const auto& chains = device.rings.cmp;
    return ring == all_rings ? std::ranges::any_of(chains, holds_work)
                             : ring < chains.size() && holds_work(chains[ring]);
}

bool lm_is_rx_completion(const lm_device& device, cmpl_type type, uint32_t ring) {
    return lm_get_interrupt_status(device, ring) && next_completion(device, ring).type() == type;
}

bool lm_is_hwrm_completion(const lm_device& device, uint32_t ring) {
    return lm_is_rx_completion(device, HWRM_DONE, ring);
}

bool lm_is_tx_completion(const lm_device& device, uint32_t ring, uint32_t& tx_ring) {
    if (!lm_is_rx_completion(device, TX_L2, ring)) return false;

    tx_ring = ring_of_packet(next_completion(device, ring).opaque);
    return true;
}

std::optional<completion> lm_get_hwrm_record(lm_device& device, uint32_t ring) {
    if (!lm_is_hwrm_completion(device, ring)) return {};

    const completion record = take_completion(device, ring);
    acknowledge(device, ring);
    return record;
}

// This doesn't use um_bar_write, because that function allows only a limited range. On a Tavik, the doorbells of the
// aggregation rings are after the end of that range.
void lm_ring_doorbell(lm_device& device, uint32_t cid, uint32_t offset, uint32_t value) {
    device.pci_io.bar_write(1, cid * doorbell::window + (offset & (doorbell::window - 4)), sizeof value, value);
}

void lm_cmp_ring_arm(lm_device& device, uint32_t ring) {
    lm_ring_doorbell(device, ring, 0, doorbell::arm | device.rings.cmp[ring].cons_idx);
}

namespace traffic {

completion next_completion(const lm_device& device, uint32_t ring) {
    return read_entry<completion>(device.rings.cmp[ring].next_bd);
}

completion take_completion(lm_device& device, uint32_t ring) {
    return read_entry<completion>(take_entry(device, ring));
}

bool has_two_entries(const completion& head) {
    return head.type() == RX_L2 || head.type() == RX_TPA_START || head.type() == RX_TPA_END;
}

bool has_second_entry(const lm_device& device, uint32_t ring) {
    const lm_bd_chain_t& chain = device.rings.cmp[ring];
    const bool wraps = chain.cons_idx + 1 == chain.capacity;
    return is_new(entry_at(chain, wraps ? 0 : chain.cons_idx + 1u), chain.wrap_cnt + uint32_t{wraps});
}

std::optional<completion_pair> take_pair(lm_device& device, uint32_t ring) {
    for (int polls = 0; polls < 100; ++polls, os_if_udelay(5)) {
        if (has_second_entry(device, ring))
            return {{take_completion(device, ring), read_entry<completion_tail>(take_entry(device, ring))}};
    }
    debug_break(device, "Condition failed: if(idx >= 100)\n");
    return {};
}

void acknowledge(lm_device& device, uint32_t ring) {
    lm_ring_doorbell(device, ring, 0, doorbell::consumed | device.rings.cmp[ring].cons_idx);
}

void ring_twice(lm_device& device, uint32_t cid, uint32_t value) {
    lm_ring_doorbell(device, cid, 0, value);
    lm_ring_doorbell(device, cid, 0, value);
}

void debug_break(lm_device& device, const char* message, host::trace_point at) {
    ++state_of(device).debug_breaks;
    chip::trace(device, at, "%s", message);
    chip::trace(device, at, "DEBUG BREAK!\n");
}

}
