#include "traffic/rings/burst.h"
#include "host/time.h"
#include "traffic/rings/completions.h"
#include "traffic/rings/receive.h"
#include "traffic/rings/transmit.h"
#include "traffic/state.h"

using namespace traffic;

namespace {

constexpr uint32_t longest_short_frame = 9000;
constexpr uint32_t least_room = 32; // a frame of the long form, and the entry that stays free

// Each answers false when it has no room.
bool produce_short_frame(lm_blast_t& blast, lm_bd_chain_t& chain, uint32_t ring) {
    if (chain.bd_left < 2) return false;

    const uint32_t length = blast.increment ? blast.curr_len : blast.max;
    if (blast.increment && ++blast.curr_len > blast.max) blast.curr_len = blast.min;
    produce(chain, ring_bd{static_cast<uint16_t>(blast.short_template.flags_type | length_hint(length)),
                           static_cast<uint16_t>(length), packet_opaque(length, ring, blast.opaque_counter),
                           blast.short_template.address});
    return true;
}

bool produce_long_frame(lm_blast_t& blast, lm_bd_chain_t& chain, uint32_t ring) {
    constexpr size_t counter_in_header = 26;
    constexpr uint32_t room_without_table = 4;
    if (chain.bd_left < (blast.long_form ? least_room : room_without_table)) return false;

    ring_bd first = blast.long_template;
    first.opaque = packet_opaque(first.len, ring, blast.opaque_counter);
    produce(chain, first);
    produce(chain, blast.extension_template);
    if (!blast.long_form) return true;

    formats::put(blast.header, counter_in_header, uint16_t{blast.opaque_counter});
    blast.long_table.back().flags_type |= ring_bd::packet_end;
    for (const ring_bd& entry : blast.long_table) produce(chain, entry);
    return true;
}

// A buffer of the ring's own, posted before the burst, is free again.
void consume_buffer(const buffer_ring& from) {
    const auto& [pool, chain, cid] = from;
    if (!chain.pending) return;

    if (!pool.active_descq.empty() && pool.active_descq.front()->index == chain.cons_idx) {
        pool.free_descq.push_back(pool.active_descq.front());
        pool.active_descq.pop_front();
    }
    lm_bd_chain_bds_consumed(chain, 1);
}

void count(lm_blast_t::count& counter, uint32_t packets, uint64_t bytes) {
    counter.packets += packets;
    counter.bytes += bytes;
}

void release_long_form(lm_device& device, lm_bd_chain_t& chain) {
    lm_blast_t& blast = state_of(device).blast;
    for (size_t i = 0; i < 1 + blast.long_table.size(); ++i) {
        if (!chain.pending) return chip::trace(device, trace_error, "lm_get_blast_tpa_packets , txbd is NULL\n");
        count(blast.sent, 1, release_entry(chain).len);
    }
}

void take_sent(lm_device& device, uint32_t tx_ring, const completion& done) {
    const bool exists = tx_ring < device.rings.tx.size();
    if (exists && state_of(device).blast.long_form) return release_long_form(device, device.rings.tx[tx_ring]);

    if (!exists || !release_burst_packet(device, tx_ring, done.opaque))
        chip::trace(device, trace_error, "Found an unhandled completion entry (0x%x)\n", done.opaque);
}

// False: the next completion is none that can be taken.
bool take_next(lm_device& device, uint32_t ring, uint32_t cmp_ring) {
    state& own = state_of(device);
    const completion next = next_completion(device, cmp_ring);
    if (uint32_t tx_ring; lm_is_tx_completion(device, cmp_ring, tx_ring)) {
        take_sent(device, tx_ring, take_completion(device, cmp_ring));
    } else if (has_two_entries(next)) {
        if (!take_pair(device, cmp_ring, 1)) return false;
        consume_buffer(buffer_ring_of(device, ring, false));
        count(own.blast.received, 1, next.type() == RX_L2 ? next.len : 0);
        if (next.type() == RX_TPA_START) count(own.blast.aggregated, 0, next.len);
    } else if ((next.type() == RX_AGG || next.type() == STAT_EJECT) && !own.agg.empty()) {
        take_completion(device, cmp_ring);
        consume_buffer(buffer_ring_of(device, agg_ring_of(device, ring), true));
        if (next.type() == RX_AGG) count(own.blast.aggregated, 1, next.len);
    } else {
        chip::trace(device, trace_error, "Found an unhandled completion entry (0x%x)\n", next.flags_type);
        return false;
    }
    return true;
}

void refill(lm_device& device, uint32_t ring, bool is_tpa) {
    const auto [pool, chain, cid] = buffer_ring_of(device, ring, is_tpa);
    while (chain.bd_left > 2) {
        produce(chain, ring_bd{is_tpa ? RX_PROD_AGG : RX_PROD_PKT, UINT16_MAX,
                               buffer_opaque(ring, chain.prod_idx, is_tpa), state_of(device).blast.receive_buffer});
    }
    lm_ring_doorbell(device, cid, 0, doorbell::receive | chain.prod_idx);
}

}

bool traffic::release_burst_packet(lm_device& device, uint32_t ring, uint32_t opaque) {
    lm_bd_chain_t& chain = device.rings.tx[ring];
    const auto is_next = [&] { return chain.pending && read_entry<ring_bd>(chain.pending).opaque == opaque; };
    if (!is_next()) return false;

    uint64_t bytes = 0;
    while (is_next()) bytes += release_entry(chain).len;
    count(state_of(device).blast.sent, 1, bytes);
    return true;
}

void lm_blast_packets(lm_device& device, uint32_t ring) {
    lm_blast_t& blast = state_of(device).blast;
    if (!blast.tx_en) return debug_break(device, "Condition failed: if(pdev->blast.tx_en == 0)\n");
    if (!can_send_by(device, ring) || device.rings.tx[ring].bd_left < least_room) return;

    lm_bd_chain_t& chain = device.rings.tx[ring];
    for (bool more = true; more;) {
        const bool is_long = blast.curr_len > longest_short_frame;
        if (!(is_long ? produce_long_frame : produce_short_frame)(blast, chain, ring)) break;

        ++blast.opaque_counter;
        more = !blast.one_shot && !(is_long && blast.long_form);
    }
    ring_twice(device, ring, doorbell::transmit | chain.prod_idx);
}

uint32_t lm_get_blast_packets(lm_device& device, uint32_t ring, uint32_t cmp_ring) {
    state& own = state_of(device);
    lm_bd_chain_t& chain = device.rings.rx[ring];
    uint32_t packets = 0;
    for (; lm_is_rx_completion(device, RX_L2, cmp_ring); ++packets) {
        const auto done = take_pair(device, cmp_ring);
        if (!done) break;

        count(own.blast.received, 1, done->head.len);
        if (!chain.pending || read_entry<ring_bd>(chain.pending).opaque != done->head.opaque)
            debug_break(device, "Condition failed: if(rx_bd->opaque != rx_cmp->opaque)\n");
        consume_buffer(buffer_ring_of(device, ring, false));
    }
    lm_post_buffers(device, ring, nullptr, false);
    acknowledge(device, cmp_ring);
    return packets;
}

void lm_get_blast_tpa_packets(lm_device& device, uint32_t ring, uint32_t cmp_ring) {
    constexpr uint32_t most_packets = 100;
    state& own = state_of(device);
    const chip::rings& rings = device.rings;
    const uint32_t agg_ring = agg_ring_of(device, ring);
    const auto agg_left = [&] { return rings.agg.empty() ? 0 : rings.agg[agg_ring].bd_left; };
    const auto rx_before = rings.rx[ring].bd_left;
    const auto agg_before = agg_left();

    uint32_t packets = 0;
    while (packets < most_packets && lm_get_interrupt_status(device, cmp_ring) && take_next(device, ring, cmp_ring)) {
        ++packets;
        if (own.blast.delay != 0) os_if_udelay(own.blast.delay);
    }
    if (rings.rx[ring].bd_left != rx_before) refill(device, ring, false);
    if (agg_left() != agg_before) refill(device, agg_ring, true);
    if (packets != 0) acknowledge(device, cmp_ring);
}
