// The interrupt service: gives completed packets to the packet protocol, and returned buffers to their rings.
#include "traffic/service.h"
#include "formats/bits.h"
#include "formats/text.h"
#include "host/host.h"
#include "traffic/rings/completions.h"
#include "traffic/rings/transmit.h"
#include "traffic/state.h"
#include <utility>

using namespace traffic;

namespace {

// While the completions of one PCI function are handled, no function sends frames of a burst. Otherwise, handling them
// would never end if the burst has a delay: the background poll would send new frames during each delay.
uint32_t functions_in_service = 0;

// Returns whether it is time to give free buffers back to the chip. This is done for many buffers at the same time, or
// earlier if the chip has few buffers left.
bool is_time_to_post(const lm_device& device, const descriptors& pool) {
    const uint32_t threshold = device.settings.rx_post_threshold;
    return pool.active_descq.size() <= threshold || pool.free_descq.size() >= threshold;
}

void um_return_agg_buffer(lm_device& device, lm_packet_t& buffer) {
    descriptors& pool = state_of(device).agg[buffer.ring];
    pool.free_descq.push_back(&buffer);
    if (is_time_to_post(device, pool)) lm_post_buffers(device, buffer.ring, nullptr, true);
}

void recycle(lm_device& device, lm_packet_t& packet) {
    for (; !packet.aggregation.empty(); packet.aggregation.pop_back())
        um_return_agg_buffer(device, *packet.aggregation.back());

    descriptors& pool = state_of(device).rx[packet.ring];
    pool.free_descq.push_back(&packet);
    if (!device.settings.rx_post_stop && is_time_to_post(device, pool))
        lm_post_buffers(device, packet.ring, nullptr, false);
}

// Lists the pieces of a received frame. Returns false if the chip reports more bytes than a buffer can hold.
bool list_pieces(const lm_device& device, const lm_packet_t& packet, l2_packet_t& record) {
    record.pieces.assign(1, packet.buffer.subspan(packet.padding, packet.size));
    record.length = packet.size;

    size_t offset = record.rx.flags & (RX_FLAG_HDS | RX_FLAG_GRO_HDS) ? device.settings.hds_offset : 0;
    for (const lm_packet_t* const more : packet.aggregation) {
        if (offset + more->size > more->buffer.size()) return false;
        record.pieces.push_back(more->buffer.subspan(std::exchange(offset, 0), more->size));
        record.length += more->size;
    }
    return true;
}

// Moves the CRC from the end of the frame to the record. The CRC may be spread over two buffers.
void take_crc(l2_packet_t& record) {
    for (uint32_t shift = 0; shift < 32 && !record.pieces.empty(); shift += 8, --record.length) {
        std::span<uint8_t>& last = record.pieces.back();
        if (last.empty()) return;

        record.rx.crc |= uint32_t{last.back()} << shift;
        last = last.first(last.size() - 1);
        if (last.empty()) record.pieces.pop_back();
    }
    record.rx.flags |= RX_FLAG_CRC;
}

bool finish_record(lm_device& device, lm_packet_t& packet) {
    if (packet.aggregation.size() >= most_pieces) {
        debug_break(device, "rx frag cnt over 33.\n");
        return false;
    }
    l2_packet_t& record = *packet.record;
    record.origin = l2_packet_t::direction::received;
    record.pipe = record.rx.ring = packet.ring;
    record.rx.descriptor = static_cast<uint32_t>(&packet - state_of(device).rx[packet.ring].all.data());
    record.vlan_tci = static_cast<uint16_t>(record.rx.metadata);
    record.tx.flags = 0;

    // The record says that a packet is TCP or UDP only if the checksum is right. It reports a VLAN tag or UDP only if
    // the frame was received in one buffer.
    uint32_t& flags = record.rx.flags;
    flags |= record.vlan_tci != 0 ? RX_FLAG_FRAG_LIST | RX_FLAG_VLAN_TAG : RX_FLAG_FRAG_LIST;
    if (!(flags & RX_FLAG_L4_XSUM)) flags &= ~(RX_FLAG_TCP | RX_FLAG_UDP);
    if (!packet.aggregation.empty()) flags &= ~(RX_FLAG_VLAN_TAG | RX_FLAG_UDP);

    if (!list_pieces(device, packet, record)) return false;
    if (state_of(device).crc_kept) take_crc(record);
    return true;
}

// Passes on a received frame. If a frame has only some of its aggregation buffers, this is reported as an error. The
// empty buffer at the end of an aggregation isn't an error.
void hand_off(lm_device& device, lm_packet_t& packet) {
    lm_blast_t& blast = state_of(device).blast;
    if (!packet.is_void && finish_record(device, packet)) {
        if (!blast.memory) return proto_indicate_rx_packet(device, packet.record);
        count_received(blast, *packet.record);
    } else if (packet.aggregation.empty()) {
        chip::trace(device, trace_warning, "    bad pkt status 0x%x\n", 1);
    } else {
        chip::trace(device, trace_error, "  aggr  bad pkt status 0x%x\n", 1);
    }
    recycle(device, packet);
}

// The chip has sent records with the counters of flows. Adds these counters to the totals. A record consists of two
// 32-bit words, the upper one first.
void add_flow_counters(lm_device& device, formats::bytes records) {
    constexpr formats::field value{0, 36}, kind{36, 2}, flow_id{48, 14}, is_transmit{63, 1};
    constexpr uint64_t chip::flow_counts::*counters[2][2] = {
        {&chip::flow_counts::rx_bytes, &chip::flow_counts::rx_packets},
        {&chip::flow_counts::tx_bytes, &chip::flow_counts::tx_packets},
    };

    std::array<uint32_t, 2> record;
    const auto get = [&](formats::field where) { return formats::get(record, where); };
    for (formats::reader in(records); in.left() >= sizeof record;) {
        record[1] = in.be32();
        record[0] = in.be32();
        if (get(kind) >= std::size(counters[0])) continue;

        chip::flow_counts& flow = device.stats.flows[static_cast<uint32_t>(get(flow_id))];
        flow.*counters[get(is_transmit)][get(kind)] += get(value);
    }
}

// Returns an empty list. It is always the same list, so that its memory doesn't have to be allocated again.
packet_list& empty_list(lm_device& device) {
    state_of(device).completed.clear();
    return state_of(device).completed;
}

void service_tx_intr(lm_device& device, uint32_t cmp_ring) {
    packet_list& sent = empty_list(device);
    lm_get_packets_sent(device, cmp_ring, sent);
    for (lm_packet_t* const descriptor : sent) {
        um_proto_complete_tx_packet(device, *std::exchange(descriptor->record, nullptr));
        descriptors& pool = state_of(device).tx[descriptor->ring];
        pool.free_descq.push_back(descriptor);
        pool.stalls = 0;
    }
}

// The chip reports aggregation buffers either on the completion ring of the receive ring, or on that of the aggregation
// ring.
void service_rx_intr(lm_device& device, uint32_t ring) {
    const chip::settings& settings = device.settings;
    const uint32_t cmp_ring = settings.rx_ring_client[ring];
    packet_list& received = empty_list(device);
    lm_get_packets_rcvd(device, ring, cmp_ring, received);
    if (!state_of(device).agg.empty()) {
        const uint32_t agg_ring = agg_ring_of(device, ring);
        lm_get_packets_aggrd(device, ring, agg_ring, cmp_ring, received);
        if (ring == agg_ring) lm_get_packets_aggrd(device, ring, agg_ring, settings.agg_ring_client[ring], received);
    }
    for (lm_packet_t* const packet : received) hand_off(device, *packet);
}

void service_ejection(lm_device& device, uint32_t agg_ring) {
    packet_list& ejected = empty_list(device);
    lm_get_packets_aggrd_ejection(device, agg_ring, device.settings.agg_ring_client[agg_ring], ejected);
    for (lm_packet_t* const buffer : ejected) {
        add_flow_counters(device, buffer->buffer.first(buffer->size));
        um_return_agg_buffer(device, *buffer);
    }
}

// Removes a completion that no function has handled, because it would block its ring forever. If only the first half of
// a completion has arrived, it stays, because the second half may still come.
void drop_unhandled(lm_device& device, uint32_t cmp_ring) {
    if (!lm_get_interrupt_status(device, cmp_ring)) return;

    const completion next = next_completion(device, cmp_ring);
    if (has_two_entries(next) && !has_second_entry(device, cmp_ring)) return;

    debug_break(device, format("Found an unhandled completion entry (0x%x)\n", next.flags_type).c_str());
    take_completion(device, cmp_ring);
    if (has_two_entries(next)) take_completion(device, cmp_ring);
}

// Removes the ring's next completion if it reports a response of the firmware. The tool doesn't need this report,
// because it polls for the response.
void service_hwrm_int(lm_device& device, uint32_t cmp_ring) { lm_get_hwrm_record(device, cmp_ring); }

// Handles the entries of all rings once. Returns false if no entry could be handled.
bool pass_over_rings(lm_device& device) {
    const state& own = state_of(device);
    const uint64_t before = own.entries_taken;
    for (uint32_t ring = 0; ring < own.tx.size(); ++ring) service_tx_intr(device, device.settings.tx_ring_client[ring]);
    for (uint32_t ring = 0; ring < own.rx.size(); ++ring) service_rx_intr(device, ring);
    for (uint32_t ring = 0; ring < own.agg.size(); ++ring) service_ejection(device, ring);
    for (uint32_t ring = 0; ring < device.rings.cmp.size(); ++ring) service_hwrm_int(device, ring);

    const bool idle = own.entries_taken == before;
    for (uint32_t ring = 0; idle && ring < device.rings.cmp.size(); ++ring) drop_unhandled(device, ring);
    return own.entries_taken != before;
}

// Handles entries until no ring has any. One pass usually handles at least one entry of each ring, so the number of
// passes is limited to the size of a ring. Returns false if the entries that are left can't be handled yet.
bool um_service_all_rings(lm_device& device) {
    bool moving = true;
    for (uint32_t passes = device.rings.cmp[0].capacity; passes > 0 && moving; --passes) {
        if (!lm_get_interrupt_status(device, all_rings)) break;
        moving = pass_over_rings(device);
    }
    for (uint32_t ring = 0; ring < device.rings.cmp.size(); ++ring) lm_cmp_ring_arm(device, ring);
    return moving;
}

uint32_t service_rounds(lm_device& device) {
    constexpr uint32_t most_rounds = 257;
    if (!lm_get_interrupt_status(device, all_rings)) return 0;

    ++device.intr.intr_cnt;
    device.intr.last_intr = 1; // 1 means that a ring had entries; the chip reports nothing more
    for (uint32_t rounds = 1; rounds <= most_rounds; ++rounds) {
        ++device.intr.intr_rounds;
        if (!um_service_all_rings(device) || !lm_get_interrupt_status(device, all_rings)) return rounds;
    }
    chip::trace(device, trace_error, "### um_isr_handler intr_handle intr_status=1\n");
    return most_rounds;
}

}

void um_return_rx_packet(lm_device& device, const l2_packet_t& record) {
    auto& pools = state_of(device).rx;
    if (record.rx.ring >= pools.size() || record.rx.descriptor >= pools[record.rx.ring].all.size()) return;

    lm_packet_t& packet = pools[record.rx.ring].all[record.rx.descriptor];
    if (packet.record.get() == &record) recycle(device, packet);
}

uint32_t um_isr_handler(lm_device& device) {
    const host::critical_section no_interrupts;
    state& own = state_of(device);
    // While this function waits, the background poll may call it again.
    if (std::exchange(own.in_service, true)) return 0;

    ++functions_in_service;
    const uint32_t rounds = service_rounds(device);
    --functions_in_service;
    own.in_service = false;
    return rounds;
}

void um_poll(lm_device& device) {
    if (!device.intr.service) return;
    const state& own = state_of(device);
    const bool is_sending = device.state == drv_state::running && own.blast.curr_len != 0;
    if (is_sending && functions_in_service == 0) lm_blast_packets(device, 0);

    const host::critical_section no_interrupts;
    device.intr.service(device);
}
