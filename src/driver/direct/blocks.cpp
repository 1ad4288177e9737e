#include "driver/direct/blocks.h"
#include "driver/state.h"

namespace direct {

namespace {

// Returns a list of the rings that have an id. SLOTS contains, for each ring, the index of its completion ring in
// COMPLETIONS.
std::vector<ring> list(const std::vector<uint16_t>& ids, const std::vector<lm_bd_chain_t>& chains,
                       std::span<const uint16_t> slots = {}, std::span<const uint16_t> completions = {}) {
    std::vector<ring> rings;
    for (uint32_t i = 0; i < ids.size(); ++i) {
        if (ids[i] >= ring_engine::ids) continue;
        const bool reported = i < slots.size() && slots[i] < completions.size();
        rings.push_back({i, ids[i], reported ? completions[slots[i]] : chip::no_ring, &chains[i]});
    }
    return rings;
}

}

identity identity_of(lm_device& device) { return {device.pf_num, device.is_vf, device.vf_index}; }

std::vector<ring> rings_of(const lm_device& device, chip::ring_kind kind) {
    const chip::rings& r = device.rings;
    const chip::settings& s = device.settings;
    if (kind == chip::tx_ring) return list(r.tx_ring_hw_id, r.tx, s.tx_ring_client, r.cag_ring_hw_id[chip::tx_cmp]);
    if (kind == chip::rx_ring) return list(r.rx_ring_hw_id, r.rx, s.rx_ring_client, r.cag_ring_hw_id[chip::rx_cmp]);
    return list(r.agg_ring_hw_id, r.agg, s.agg_ring_client, r.cag_ring_hw_id[chip::agg_cmp]);
}

std::vector<ring> rings_of(const lm_device& device, chip::completion_kind kind) {
    return list(device.rings.cag_ring_hw_id[kind], device.rings.cmp);
}

std::vector<ring> buffer_rings(const lm_device& device) {
    std::vector<ring> rings = rings_of(device, chip::rx_ring);
    for (const ring& aggregation : rings_of(device, chip::agg_ring)) rings.push_back(aggregation);
    return rings;
}

uint32_t read(lm_device& device, reg where) { return lm_reg_rd(device, where.address); }
void write(lm_device& device, reg where, uint32_t value) { lm_reg_wr(device, where.address, value); }
void set_bits(lm_device& device, reg where, uint32_t bits) { chip::modify(device, where.address, bits, bits); }
void clear_bits(lm_device& device, reg where, uint32_t bits) { chip::modify(device, where.address, bits, 0); }

void write(lm_device& device, std::initializer_list<setting> settings) {
    for (const auto& [where, value] : settings) write(device, where, value);
}

bool await_ready(lm_device& device, reg where, uint32_t bits, uint32_t looks) {
    if (chip::poll(device, where.address, bits, bits, {looks - 1, patience.us})) return true;

    host::trace(trace_error, nullptr, "Condition failed: if(idx >= %u)\n", looks);
    host::trace(trace_error, nullptr, "DEBUG BREAK!\n");
    chip::trace(device, trace_error, "Register 0x%x didn't reach the expected value: it lacks the bits 0x%x\n",
                where.address, bits);
    os_if_trace_flush_ring();
    return false;
}

}
