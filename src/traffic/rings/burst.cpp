#include "traffic/rings/burst.h"
#include "chip/instance/resources.h"
#include "host/memory.h"
#include "host/time.h"
#include "traffic/rings/completions.h"
#include "traffic/rings/transmit.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <utility>

using namespace traffic;
namespace header = formats::header;

namespace {

constexpr uint16_t own_type = 0x88B5; // the EtherType for local experiments

// A frame of more than 9,000 bytes takes 31 ring entries. The frame begins with a header of its own, which contains the
// counter. The bytes after this header are the same for all frames.
constexpr uint32_t longest_in_one = 9000 - header::crc, entries_of_long = 31;
constexpr uint32_t header_size = 32, counter_place = 26, headers = 256 * header_size;

uint32_t room_for(uint32_t length) { return 1 + (length > longest_in_one ? entries_of_long : 1); }

ring_bd entry_for(uint32_t flags, uint32_t size, uint32_t opaque, const uint8_t* bytes) {
    return {static_cast<uint16_t>(flags), static_cast<uint16_t>(size), opaque, host::dma_address(bytes)};
}

void produce_long_frame(lm_bd_chain_t& chain, const lm_blast_t& blast, uint32_t length, uint32_t opaque) {
    constexpr uint32_t count = entries_of_long << ring_bd::count_shift;
    produce(chain, entry_for(TX_BD_LONG | count | length_hint(length), header_size, opaque,
                             blast.memory.get() + blast.opaque_counter * header_size));
    produce(chain, tx_bd_extension{});
    for (uint32_t left = entries_of_long - 2, at = header_size, size; left > 0; --left, at += size) {
        size = (length - at) / left;
        produce(chain, entry_for(TX_BD_SHORT | count | (left == 1 ? ring_bd::packet_end : 0), size, opaque,
                                 blast.memory.get() + headers + at));
    }
}

void count(const lm_blast_t& blast, lm_blast_t::count& counter, uint32_t length) {
    counter.add(length);
    if (blast.delay != 0) os_if_udelay(blast.delay);
}

}

void lm_blast_packets(lm_device& device, uint32_t ring) {
    constexpr uint32_t least_room = 32;
    lm_blast_t& blast = state_of(device).blast;
    lm_bd_chain_t& chain = device.rings.tx[ring];
    if (blast.frames == 0 || chain.bd_left < least_room) return;

    for (uint32_t left = blast.frames; left > 0 && chain.bd_left >= room_for(blast.curr_len); --left) {
        const uint32_t length = blast.curr_len, opaque = packet_opaque(length, ring, blast.opaque_counter);
        if (length > longest_in_one) {
            produce_long_frame(chain, blast, length, opaque);
        } else {
            constexpr uint32_t flags = TX_BD_SHORT | 1 << ring_bd::count_shift | ring_bd::packet_end;
            produce(chain, entry_for(flags | length_hint(length), length, opaque, blast.memory.get() + headers));
        }
        blast.curr_len = length < blast.max ? length + 1 : blast.min;
        ++blast.opaque_counter;
    }
    ring_twice(device, ring, doorbell::transmit | chain.prod_idx);
}

void traffic::count_sent(lm_blast_t& blast, lm_bd_chain_t& chain) {
    const auto first = read_entry<ring_bd>(chain.pending);
    lm_bd_chain_bds_consumed(chain, (first.flags_type & ring_bd::count_mask) >> ring_bd::count_shift);
    count(blast, blast.sent, length_of_packet(first.opaque));
}

void traffic::count_received(lm_blast_t& blast, const l2_packet_t& record) {
    std::vector<uint8_t> room;
    if (blast.frames == 0 || formats::be16(frame_of(record, room), header::macs) == own_type)
        count(blast, blast.received, record.length);
}

const char* traffic::start_burst(lm_device& device, lm_blast_t wanted) {
    state& own = state_of(device);
    if (device.state != drv_state::running) return "Not started: no driver is running. Load it first (\"driver load\")";
    if (own.tx.empty()) return "Not started: the driver has no transmit ring";
    if (own.blast.curr_len != 0) return "Not started: a burst is running already. \"blast stop\" ends it";
    if (const char* const fault = stop_burst(device)) return fault; // if the last burst couldn't be ended

    um_isr_handler(device); // frames that have arrived by now aren't counted
    const auto is_sending = [](const descriptors& pool) { return !pool.active_descq.empty(); };
    if (std::ranges::any_of(own.tx, is_sending)) return "Not started: other frames are still being sent";
    if (!chip::answers(device)) return "The adapter doesn't answer";

    wanted.memory = l2_bmgmt_alloc_buffer(headers + wanted.max);
    if (!wanted.memory) return "Not started: there is no memory for a frame";

    // The frames are addressed to the port itself, so they also pass a filter for addresses.
    const std::span bytes(wanted.memory.get(), headers + wanted.max);
    for (uint32_t at = 0; at <= headers; at += header_size) {
        for (const uint32_t place : {0u, header::mac}) formats::put(bytes, at + place, device.mac_addr);
        formats::put(bytes, at + header::macs, formats::swapped(own_type));
        if (at < headers) bytes[at + counter_place] = static_cast<uint8_t>(at / header_size);
    }
    wanted.curr_len = wanted.min;
    own.blast = std::move(wanted);
    return nullptr;
}

const char* traffic::stop_burst(lm_device& device) {
    constexpr int patience_ms = 100;
    lm_blast_t& blast = state_of(device).blast;
    if (!blast.memory) return nullptr;

    const lm_bd_chain_t& chain = device.rings.tx[0];
    blast.curr_len = 0;
    uint64_t sent = blast.sent.packets;
    // The time starts again whenever a frame was sent, because a slow link needs longer for a full ring.
    for (int idle_ms = 0; idle_ms < patience_ms; ++idle_ms) {
        um_isr_handler(device);
        if (!chain.pending && blast.received.packets >= blast.sent.packets) break;
        if (std::exchange(sent, blast.sent.packets) != blast.sent.packets) idle_ms = 0;
        os_if_mdelay(1);
    }
    if (chain.pending) return "The burst can't end, because the adapter hasn't sent all of its frames";

    blast.memory = nullptr;
    return nullptr;
}
