#include "traffic/rings/transmit.h"
#include "chip/chip_id.h"
#include "classify/actions/transmit.h"
#include "classify/state.h"
#include "formats/frames/network.h"
#include "host/memory.h"
#include "traffic/rings/completions.h"
#include "traffic/state.h"
#include <utility>

using namespace traffic;

namespace {

uint8_t opq_cnt = 0; // one counter for all rings and devices

// Returns the message for a packet that the ring's entries can't describe, or null if they can.
const char* obstacle(const lm_frag_list_t& list, bool push) {
    const auto unfit = [](auto fragment) { return fragment.empty() || fragment.size() > UINT16_MAX; };

    if (list.size < formats::header::ethernet) return "Condition failed: if(packet->size < 14)\n";
    if (push && list.size > longest_push) return "Condition failed: if(packet->size > 512)\n";
    if (std::ranges::any_of(list.fragments, unfit))
        return "Condition failed: if(frag->size >= 0x10000 || frag->size == 0)\n";
    return nullptr;
}

// Returns the field that tells the chip which VLAN tag to insert. If the chip doesn't know the tag's TPID, the frame is
// sent without a tag.
uint32_t tag_word(lm_device& device, const l2_packet_t& record) {
    const bool configured = (lm_reg_rd(device, tpid_register) & 0xFFFF) == record.tx.vlan_tpid;
    const uint16_t* const fixed = std::ranges::find(fixed_tpids, record.tx.vlan_tpid);
    if (!configured && fixed == std::end(fixed_tpids)) return record.vlan_tci;

    const auto choice = static_cast<uint32_t>((configured ? std::end(fixed_tpids) : fixed) - fixed_tpids);
    return record.vlan_tci | tx_bd_extension::insert_tag | choice << tx_bd_extension::tpid_shift;
}

// Where the VLAN tags of a packet come from. The action record that was activated last can require that they come from
// an encapsulation record.
enum vlan_action : uint8_t { by_entry = 0, by_record = 2, outer_by_record = 3, both_by_record = 4 };

void add_tags(cfa_encap_t& headers, uint8_t action, const l2_packet_t& record) {
    if (action == by_record || action == both_by_record) {
        headers.kind |= cfa_encap_t::second_tag;
        headers.tags[1] = {record.tx.vlan_tpid, record.vlan_tci};
    }
    if (action == outer_by_record || action == both_by_record) {
        headers.kind |= cfa_encap_t::first_tag;
        headers.tags[0] = {formats::ether::service_vlan, static_cast<uint16_t>(record.vlan_tci + 1)};
    }
}

// Stores the packet's outer headers in the chip. If the action record is found by the packet's descriptor, EXTENSION
// gets the record's pointer.
bool encapsulate(lm_device& device, const cfa_tunnel_t& tunnel, tx_bd_extension& extension) {
    classify::engine_state& engine = classify::state_of(device, classify::tx);
    if (lm_cfa_tx_encap(device, tunnel, std::exchange(engine.active.ttl, false)) != 0) {
        chip::trace(device, trace_error, "### lm_send_packet: CFA encap failed; a table has no such entry\n");
        return false;
    }
    const bool named = engine.active.bd_action;
    const uint32_t record = named ? lm_cfa_act_rec_base(device, classify::tx, engine.action_address) : 0;
    extension.cfa_action = static_cast<uint16_t>(record);
    return true;
}

// Returns the second entry of the packet. If the chip can't insert the packet's outer headers, prints a message and
// returns nothing.
std::optional<tx_bd_extension> extension_for(lm_device& device, const l2_packet_t& record, const lm_tx_info_t& info) {
    tx_bd_extension extension = info.extension;
    if (!info.insert_tag && !info.encapsulate) return extension;

    auto tunnel = info.encapsulate ? formats::get<cfa_tunnel_t>(record.tx.tun_encap) : cfa_tunnel_t{};
    if (const char* const obstacle =
            info.encapsulate ? classify::encapsulation_obstacle(device, tunnel.encap) : nullptr) {
        chip::trace(device, trace_error, "### lm_send_packet: %s\n", obstacle);
        return {};
    }
    uint8_t action = by_entry;
    if (info.insert_tag) {
        action = std::exchange(classify::state_of(device, classify::tx).active.vlan_action, by_entry);
        add_tags(tunnel.encap, action, record);
        if (action == by_entry || action == outer_by_record) extension.cfa_meta = tag_word(device, record);
    }
    if ((info.encapsulate || action != by_entry) && !encapsulate(device, tunnel, extension)) return {};
    return extension;
}

// Returns a ring entry for one fragment of the packet.
ring_bd entry_for(const lm_frag_list_t& list, size_t index, uint32_t opaque) {
    const std::span<uint8_t> fragment = list.fragments[index];
    const size_t count = (list.fragments.size() + 1) << ring_bd::count_shift & ring_bd::count_mask;
    const bool is_last = index + 1 == list.fragments.size();
    return {.flags_type = static_cast<uint16_t>(is_last ? count | ring_bd::packet_end : count),
            .len = static_cast<uint16_t>(fragment.size()),
            .opaque = opaque,
            .address = host::dma_address(fragment.data())};
}

ring_bd long_entry_for(const lm_frag_list_t& list, uint32_t opaque, const lm_tx_info_t& info) {
    const tx_bd_extension& asked = info.extension;
    ring_bd entry = entry_for(list, 0, opaque);
    entry.flags_type |= TX_BD_LONG;
    entry.flags_type |= length_hint(asked.lflags & asked.segment ? asked.mss + 2u * asked.hdr_sz : list.size);
    if (info.coalesce_now) entry.flags_type |= ring_bd::coalesce_now;
    return entry;
}

// Sends a packet by writing all its bytes to the doorbell. The bytes are written to the doorbell's window after its
// first word. When the window's end is reached, writing continues after the first word again.
void push(lm_device& device, uint32_t ring, const lm_frag_list_t& list, ring_bd first,
          const tx_bd_extension& extension) {
    first.flags_type |= ring_bd::packet_end;
    first.len = static_cast<uint16_t>(list.size);

    std::vector<uint8_t> words;
    formats::append(words, formats::bytes_of(first).first(offsetof(ring_bd, address)));
    formats::put(words, extension);
    for (const auto fragment : list.fragments) formats::append(words, fragment);
    words.resize((words.size() + 3) / 4 * 4);

    const auto entries = static_cast<uint32_t>(list.fragments.size() + 1) << 24 & doorbell::push_count_mask;
    lm_ring_doorbell(device, ring, 0, doorbell::push | entries | device.rings.tx[ring].prod_idx);
    for (uint32_t at = 0; at < words.size(); at += 4)
        lm_ring_doorbell(device, ring, 4 + at % (doorbell::window - 4), formats::get<uint32_t>(words, at));
    ++state_of(device).pushed;
}

void report_errors(const lm_device& device, const completion& done) {
    constexpr struct {
        uint8_t bit;
        const char* name;
    } errors[] = {{completion::zero_length, "ZERO_LENGTH_PKT"},
                  {completion::too_long, "EXCESSIVE_BD_LENGTH"},
                  {completion::dma, "DMA_ERROR"},
                  {completion::short_hint, "HINT_TOO_SHORT"}};
    constexpr char who[] = "lm_get_packets_sent";

    const int buffer_error = done.info_v & completion::buffer_error;
    const bool bad_format = buffer_error == completion::bad_format;
    if (!bad_format && done.info_v < completion::zero_length) return;

    if (bad_format) chip::trace(device, trace_error, "### %s: Tx COMP Buffer ERROR Flags (%x)\n", who, buffer_error);
    for (const auto& [bit, name] : errors) {
        if (done.info_v & bit)
            chip::trace(device, trace_error, "### %s: Tx COMP ERROR Flags TX_CMPL_ERRORS_%s\n", who, name);
    }
    if (!(done.flags_type & completion::error_summary))
        chip::trace(device, trace_error, "### %s: Tx COMP Summary Error Flag is Wrong\n", who);
}

void check_opaque(lm_device& device, uint32_t ring, const completion& done) {
    const uint8_t* const oldest = ring < device.rings.tx.size() ? device.rings.tx[ring].pending : nullptr;
    const ring_bd entry = oldest ? read_entry<ring_bd>(oldest) : ring_bd{};
    if (oldest && entry.opaque == done.opaque) return;

    chip::trace(device, trace_error,
                "The completion has the opaque 0x%x, ring %u's oldest entry 0x%x (flags 0x%x, len %u)\n", done.opaque,
                ring, entry.opaque, entry.flags_type, entry.len);
    debug_break(device, "Condition failed: if(cmpl_entry->opaque != tx_bd->opaque)\n");
}

lm_packet_t* release_packet(lm_device& device, uint32_t ring, const completion& done) {
    state& own = state_of(device);
    lm_packet_t* const descriptor = own.tx[ring].active_descq.front();
    own.tx[ring].active_descq.pop_front();
    lm_bd_chain_bds_consumed(device.rings.tx[ring], descriptor->entries);
    if (done.flags_type & completion::pushed) ++own.push_completions;
    return descriptor;
}

}

uint16_t traffic::length_hint(uint32_t length) {
    const int hint = length < 512 ? 0 : length < 1024 ? 1 : length < 2048 ? 2 : 3;
    return static_cast<uint16_t>(hint << ring_bd::hint_shift);
}

send_result lm_send_packet(lm_device& device, lm_packet_t& descriptor, const lm_frag_list_t& list,
                           const lm_tx_info_t& info) {
    lm_bd_chain_t& chain = device.rings.tx[descriptor.ring];
    if (info.push && !(device.driver_flag & chip::p4)) {
        chip::trace(device, trace_error, "### lm_send_packet: Push packet not supported in this HW.\n");
        return send_result::no_push;
    }

    descriptor.entries = static_cast<uint32_t>(list.fragments.size() + 1);
    if (const char* const condition = obstacle(list, info.push)) {
        debug_break(device, condition);
        return send_result::refused;
    }
    if (descriptor.entries + info.spare_entries > chain.bd_left) {
        ++device.stats.driver[chip::tx_no_l2_bd];
        chip::trace(device, trace_error, "### lm_send_packet: Not enough BDs available\n");
        return send_result::no_room;
    }

    const std::optional<tx_bd_extension> extension = extension_for(device, *descriptor.record, info);
    if (!extension) return send_result::refused;

    const uint32_t opaque = packet_opaque(list.size, descriptor.ring, opq_cnt);
    opq_cnt = static_cast<uint8_t>(opq_cnt + descriptor.entries);
    const ring_bd first = long_entry_for(list, opaque, info);
    produce(chain, first);
    produce(chain, *extension);
    for (size_t i = 1; i < list.fragments.size(); ++i) produce(chain, entry_for(list, i, opaque));

    state_of(device).tx[descriptor.ring].active_descq.push_back(&descriptor);
    if (info.push) {
        push(device, descriptor.ring, list, first, *extension);
    } else {
        ring_twice(device, descriptor.ring, doorbell::transmit | chain.prod_idx);
    }
    return send_result::sent;
}

void lm_get_packets_sent(lm_device& device, uint32_t cmp_ring, packet_list& out) {
    state& own = state_of(device);
    const uint64_t before = own.entries_taken;
    for (uint32_t ring; lm_is_tx_completion(device, cmp_ring, ring);) {
        const completion done = take_completion(device, cmp_ring);
        check_opaque(device, ring, done);
        report_errors(device, done);
        if (ring >= own.tx.size()) continue;

        // Packets complete in the order in which they were sent. So even if the completion names a wrong packet, the
        // oldest one is finished, and the ring continues to work.
        lm_bd_chain_t& chain = device.rings.tx[ring];
        if (!own.tx[ring].active_descq.empty()) {
            out.push_back(release_packet(device, ring, done));
        } else if (chain.pending) {
            count_sent(own.blast, chain);
        }
    }
    if (own.entries_taken != before) acknowledge(device, cmp_ring);
}
