#include "traffic/rings/receive.h"
#include "chip/chip_id.h"
#include "classify/state.h"
#include "host/memory.h"
#include "traffic/rings/completions.h"
#include "traffic/state.h"

using namespace traffic;

namespace {

using tail = completion_tail;

constexpr char no_packet[] = "Condition failed: if(pkt == ((void *) 0))\n";

// A receive or an aggregation ring.
struct buffer_ring {
    descriptors& pool;
    lm_bd_chain_t& chain;
    uint32_t cid; // the number of its doorbell
};

buffer_ring buffer_ring_of(lm_device& device, uint32_t ring, bool is_tpa) {
    state& own = state_of(device);
    if (is_tpa) return {own.agg[ring], device.rings.agg[ring], device.settings.agg_ring_base + ring};
    return {own.rx[ring], device.rings.rx[ring], ring};
}

// Returns the number by which a completion names the buffer at INDEX. It contains the ring too, because several rings
// may share a completion ring.
constexpr uint32_t buffer_opaque(uint32_t ring, uint32_t index, bool is_tpa) {
    return ring << 16 | index | (is_tpa ? 0xF000 : 0xE000);
}
constexpr uint32_t ring_of_buffer(uint32_t opaque) { return opaque >> 16; }

void post(const chip::settings& settings, lm_bd_chain_t& chain, lm_packet_t& packet, bool is_tpa) {
    packet.index = chain.prod_idx;
    packet.padding = settings.sop_padding && !is_tpa ? ring_bd::pad_bytes : 0;

    ring_bd entry = {.flags_type = is_tpa ? RX_PROD_AGG : RX_PROD_PKT,
                     .len = static_cast<uint16_t>(std::min<size_t>(packet.buffer.size(), UINT16_MAX)),
                     .opaque = buffer_opaque(packet.ring, packet.index, is_tpa),
                     .address = host::dma_address(packet.buffer.data())};
    if (settings.sop_padding) entry.flags_type |= ring_bd::sop_pad;
    if (settings.eop_padding) entry.flags_type |= ring_bd::eop_pad;
    produce(chain, entry);
}

// Takes a buffer that the chip has filled. The chip may fill buffers in another order than they were posted, but a ring
// entry is free only when all older entries are free too.
lm_packet_t* take_posted(descriptors& pool, lm_bd_chain_t& chain, std::deque<lm_packet_t*>::iterator place) {
    lm_packet_t* const packet = *place;
    pool.active_descq.erase(place);

    const uint32_t oldest = pool.active_descq.empty() ? chain.prod_idx : pool.active_descq.front()->index;
    lm_bd_chain_bds_consumed(chain, (oldest + chain.capacity - chain.cons_idx) % chain.capacity);
    return packet;
}

// Gives a buffer back to the chip after its frame was lost. Nobody else returns such a buffer. So without this, the
// ring would have no buffers left after some losses, and would receive nothing more.
void post_again(lm_device& device, lm_packet_t& buffer, bool is_tpa) {
    if (is_tpa || !device.settings.rx_post_stop) {
        lm_post_buffers(device, buffer.ring, &buffer, is_tpa);
    } else {
        state_of(device).rx[buffer.ring].free_descq.push_back(&buffer);
    }
}

// Returns the buffer that a completion names. Returns null if there is no such buffer, or if the completion reports
// more bytes than the buffer can hold. The frame is then lost, but a buffer is given back to the ring: the named one,
// or the oldest one if none is named.
lm_packet_t* take_buffer(lm_device& device, uint32_t ring, bool is_tpa, const completion& done) {
    const auto [pool, chain, cid] = buffer_ring_of(device, ring, is_tpa);
    auto& active = pool.active_descq;
    const auto named = std::ranges::find(
        active, done.opaque, [&](const lm_packet_t* packet) { return buffer_opaque(ring, packet->index, is_tpa); });
    if (named != active.end() && size_t{done.len} + (*named)->padding <= (*named)->buffer.size()) {
        (*named)->size = done.len;
        return take_posted(pool, chain, named);
    }

    chip::trace(device, trace_error, "No posted buffer of ring %u has the opaque 0x%x and room for %u bytes\n", ring,
                done.opaque, done.len);
    debug_break(device, is_tpa ? "Condition failed: if(aggpkt == ((void *) 0))\n" : no_packet);
    if (!active.empty())
        post_again(device, *take_posted(pool, chain, named != active.end() ? named : active.begin()), is_tpa);
    return nullptr;
}

bool is_for_another_ring(const lm_device& device, uint32_t ring, uint32_t cmp_ring) {
    const uint32_t named = ring_of_buffer(next_completion(device, cmp_ring).opaque);
    return named != ring && named < device.rings.rx.size() && device.settings.rx_ring_client[named] == cmp_ring;
}

uint32_t placement_flag(const completion& head) {
    switch (head.placement()) {
    case completion::jumbo: return RX_FLAG_JUMBO;
    case completion::hds: return RX_FLAG_HDS;
    case completion::gro_jumbo: return head.type() == RX_TPA_START ? uint32_t{RX_FLAG_GRO_JUMBO} : 0;
    case completion::gro_hds: return head.type() == RX_TPA_START ? uint32_t{RX_FLAG_GRO_HDS} : 0;
    default: return 0;
    }
}

uint32_t kind_flags(const completion_pair& done) {
    const uint32_t inner_crc = done.tail.errors_v2 & tail::crc_error ? 0 : uint32_t{RX_FLAG_INNER_CRC};
    switch (done.head.flags_type >> completion::itype_shift) {
    case completion::tcp: return RX_FLAG_TCP;
    case completion::udp: return RX_FLAG_UDP;
    case completion::fcoe: return RX_FLAG_FCOE | inner_crc;
    case completion::roce: return RX_FLAG_ROCE | inner_crc;
    case completion::ptp: return RX_FLAG_PTP;
    case completion::ptp_stamped: return RX_FLAG_PTP_STAMP;
    default: return 0;
    }
}

uint32_t good_sum_flags(uint32_t flags2, uint32_t errors) {
    constexpr uint32_t by_bit[] = {RX_FLAG_IP_XSUM, RX_FLAG_L4_XSUM, RX_FLAG_TUN_IP_XSUM, RX_FLAG_TUN_L4_XSUM};
    const uint32_t good = flags2 & ~(errors >> tail::sum_error_shift);

    uint32_t flags = 0;
    for (size_t bit = 0; bit < std::size(by_bit); ++bit) flags |= good >> bit & 1 ? by_bit[bit] : 0;
    return flags;
}

void report_errors(const lm_device& device, const completion_pair& done) {
    constexpr struct {
        uint16_t mask;
        const char* name;
    } errors[] = {{tail::l4_sum << tail::sum_error_shift, "L4_CS_ERROR"},
                  {tail::ip_sum << tail::sum_error_shift, "IP_CS_ERROR"},
                  {tail::tunnel_ip_sum << tail::sum_error_shift, "T_IP_CS_ERROR"},
                  {tail::tunnel_l4_sum << tail::sum_error_shift, "T_L4_CS_ERROR"},
                  {tail::tunnel_error, "T_PKT_ERROR_MASK"},
                  {tail::crc_error, "CRC_ERROR"}};
    constexpr char who[] = "lm_get_packets_rcvd";

    const uint32_t found = done.tail.errors_v2 & tail::any_error;
    if (found == 0) return;

    if (found & tail::buffer_error)
        chip::trace(device, trace_error, "### %s: Rx COMP Buffer ERROR Flags (%x)\n", who, found & tail::buffer_error);
    for (const auto& [mask, name] : errors) {
        if (found & mask)
            chip::trace(device, trace_error, "### %s: Rx COMP ERROR Flags RX_PKT_CMPL_ERRORS_%s\n", who, name);
    }
    if (!(done.head.flags_type & completion::error_summary))
        chip::trace(device, trace_error, "### %s: Rx COMP Summary Error Flag is Wrong\n", who);
}

// Fills in the fields that the completions of a packet and of the start of an aggregation have in common.
l2_packet_t& describe(lm_device& device, lm_packet_t& packet, const completion_pair& done) {
    const bool plain_hash_type = device.driver_flag & (chip::p4 | chip::p35);
    const auto [key_crc, key_lookup3] = classify::state_of(device).rx_hashes;
    if (!packet.record) packet.record = std::make_shared<l2_packet_t>();

    l2_packet_t& record = *packet.record;
    record.rx = {.flags = kind_flags(done) | placement_flag(done.head),
                 .hash_type = static_cast<uint16_t>(done.head.hash_type >> (plain_hash_type ? 0 : 1)),
                 .hash = done.head.hash,
                 .metadata = done.tail.metadata,
                 .meta_format = done.tail.flags2 >> tail::format_shift & 0xF,
                 .cfa_hash0 = key_crc,
                 .cfa_hash1 = key_lookup3};
    if (done.tail.metadata != 0) record.rx.flags |= RX_FLAG_VLAN_EXTRACT;
    packet.is_void = false;
    packet.aggregation.clear();
    return record;
}

void finish_or_wait(descriptors& pool, lm_packet_t& packet, uint32_t aggregation_buffers, packet_list& out) {
    packet.agg_left = packet.record->rx.agg_num = static_cast<uint8_t>(aggregation_buffers);
    if (aggregation_buffers == 0) return out.push_back(&packet);
    pool.incomplete.push_back(&packet);
}

void take_frame(lm_device& device, lm_packet_t& packet, const completion_pair& done, packet_list& out) {
    l2_packet_t& record = describe(device, packet, done);
    record.rx.flags |= good_sum_flags(done.tail.flags2, done.tail.errors_v2);
    record.rx.err_sts = done.tail.errors_v2 >> 1;
    record.rx.cfa_code = done.tail.cfa_code;
    report_errors(device, done);

    const uint32_t buffers = done.head.aggregation_buffers();
    if (buffers != 0 && done.head.placement() == completion::whole)
        debug_break(device, "Agg buffer number can't in normal replacement\n");
    finish_or_wait(state_of(device).rx[packet.ring], packet, buffers, out);
}

void start_aggregation(lm_device& device, lm_packet_t& packet, const completion_pair& done, packet_list&) {
    l2_packet_t& record = describe(device, packet, done);
    record.rx.flags |= done.tail.flags2 & tail::ipv6 ? RX_FLAG_INNER_IPV6 : RX_FLAG_INNER_IPV4;
    record.rx.tpa_offset = done.tail.cfa_word;
    packet.tpa_flags2 = done.tail.flags2;
    state_of(device).rx[packet.ring].aggregating.push_back(&packet);
}

// Handles the end of an aggregation. This completion also uses up a buffer, which holds nothing.
void end_aggregation(lm_device& device, lm_packet_t& placeholder, const completion_pair& done, packet_list& out) {
    descriptors& pool = state_of(device).rx[placeholder.ring];
    placeholder.is_void = true;
    out.push_back(&placeholder);
    if (pool.aggregating.empty()) return debug_break(device, "Condition failed: if(!pkt)\n");

    lm_packet_t& packet = *pool.aggregating.front();
    pool.aggregating.pop_front();
    packet.record->rx.flags |= good_sum_flags(packet.tpa_flags2, done.tail.errors_v2);
    packet.record->rx.tpa_ts = done.head.hash;
    finish_or_wait(pool, packet, done.head.aggregation_buffers(), out);
}

constexpr struct {
    cmpl_type type;
    void (*take)(lm_device& device, lm_packet_t& packet, const completion_pair& done, packet_list& out);
} passes[] = {{RX_L2, take_frame}, {RX_TPA_START, start_aggregation}, {RX_TPA_END, end_aggregation}};

bool any_is_incomplete(const state& own) {
    return std::ranges::any_of(own.rx, [](const descriptors& pool) { return !pool.incomplete.empty(); });
}

}

uint32_t traffic::agg_ring_of(const lm_device& device, uint32_t ring) {
    return device.rings.agg.empty() ? 0 : ring % static_cast<uint32_t>(device.rings.agg.size());
}

uint32_t lm_post_buffers(lm_device& device, uint32_t ring, lm_packet_t* packet, bool is_tpa) {
    constexpr uint32_t doorbells_of_a_vf = 128;
    const auto [pool, chain, cid] = buffer_ring_of(device, ring, is_tpa);
    if (packet) pool.free_descq.insert(chain.bd_left > 1 ? pool.free_descq.begin() : pool.free_descq.end(), packet);
    if (device.is_vf && cid >= doorbells_of_a_vf) return 0;

    // One entry always stays free, because a full ring would look empty to the chip.
    uint32_t posted = 0;
    for (; chain.bd_left > 1 && !pool.free_descq.empty(); ++posted) {
        post(device.settings, chain, *pool.free_descq.front(), is_tpa);
        pool.active_descq.push_back(pool.free_descq.front());
        pool.free_descq.pop_front();
    }
    if (posted != 0) ring_twice(device, cid, doorbell::receive | chain.prod_idx);
    return posted;
}

int lm_post_all_buffers(lm_device& device, uint32_t ring) {
    if (ring >= state_of(device).rx.size()) return -1;

    lm_post_buffers(device, ring, nullptr, false);
    return 0;
}

void lm_get_packets_rcvd(lm_device& device, uint32_t ring, uint32_t cmp_ring, packet_list& out) {
    for (const auto& [type, take] : passes) {
        while (lm_is_rx_completion(device, type, cmp_ring) && !is_for_another_ring(device, ring, cmp_ring)) {
            auto done = take_pair(device, cmp_ring);
            if (!done) return;

            if (type == RX_TPA_END) done->head.len = 0; // the completion's length has no meaning here
            if (lm_packet_t* const packet = take_buffer(device, ring, false, done->head))
                take(device, *packet, *done, out);
            acknowledge(device, cmp_ring);
        }
    }
}

void lm_get_packets_aggrd(lm_device& device, uint32_t ring, uint32_t agg_ring, uint32_t cmp_ring, packet_list& out) {
    state& own = state_of(device);
    auto& incomplete = own.rx[ring].incomplete;
    while (lm_is_rx_completion(device, RX_AGG, cmp_ring) && (!incomplete.empty() || !any_is_incomplete(own))) {
        lm_packet_t* const buffer = take_buffer(device, agg_ring, true, take_completion(device, cmp_ring));
        acknowledge(device, cmp_ring);
        if (incomplete.empty()) {
            chip::trace(device, trace_error, " AGG RX BD frag can't be 0\n");
            debug_break(device, no_packet);
            if (buffer) post_again(device, *buffer, true);
            continue;
        }

        lm_packet_t& packet = *incomplete.front();
        if (buffer) {
            packet.aggregation.push_back(buffer);
        } else {
            packet.is_void = true; // a frame with a missing part isn't delivered
        }
        if (--packet.agg_left != 0) continue;

        out.push_back(&packet);
        incomplete.pop_front();
    }
}

void lm_get_packets_aggrd_ejection(lm_device& device, uint32_t agg_ring, uint32_t cmp_ring, packet_list& out) {
    while (lm_is_rx_completion(device, STAT_EJECT, cmp_ring)) {
        if (lm_packet_t* const buffer = take_buffer(device, agg_ring, true, take_completion(device, cmp_ring)))
            out.push_back(buffer);
        acknowledge(device, cmp_ring);
    }
}
