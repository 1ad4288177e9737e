#include "traffic/rings/burst.h"
#include "chip/instance/resources.h"
#include "host/time.h"
#include "traffic/rings/completions.h"
#include "traffic/rings/transmit.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <utility>

using namespace traffic;
namespace header = formats::header;

namespace {

constexpr uint16_t own_type = 0x88B5; // the one for local experiments

}

void lm_blast_packets(lm_device& device, uint32_t ring) {
    constexpr uint32_t least_room = 32;
    lm_blast_t& blast = state_of(device).blast;
    lm_bd_chain_t& chain = device.rings.tx[ring];
    if (chain.bd_left < least_room) return;

    const uint32_t length = std::exchange(blast.curr_len, blast.curr_len < blast.max ? blast.curr_len + 1 : blast.min);
    produce(chain, ring_bd{static_cast<uint16_t>(TX_BD_SHORT | 1 << ring_bd::count_shift | ring_bd::packet_end |
                                                 length_hint(length)),
                           static_cast<uint16_t>(length), packet_opaque(length, ring, blast.opaque_counter++),
                           chip::physical(blast.frame.get())});
    ring_twice(device, ring, doorbell::transmit | chain.prod_idx);
}

void traffic::count_received(lm_blast_t& blast, const l2_packet_t& record) {
    std::vector<uint8_t> room;
    if (formats::be16(frame_of(record, room), header::macs) == own_type) blast.received.add(record.length);
}

const char* traffic::start_burst(lm_device& device, uint32_t shortest, uint32_t longest) {
    state& own = state_of(device);
    if (device.state != drv_state::running) return "No driver is running: \"driver load\" first";
    if (own.tx.empty()) return "The driver has no transmit ring";
    if (own.blast.curr_len != 0) return "A burst is running already";
    if (const char* const fault = stop_burst(device)) return fault; // the last one couldn't end

    um_isr_handler(device); // what has come by now isn't the burst's
    const auto is_sending = [](const descriptors& pool) { return !pool.active_descq.empty(); };
    if (std::ranges::any_of(own.tx, is_sending)) return "Other frames are still being sent";
    if (!chip::answers(device)) return "The adapter doesn't answer";

    const auto frame = l2_bmgmt_alloc_buffer(longest);
    if (!frame) return "There is no memory for a frame";

    // To the port itself: a filter that heeds addresses lets it pass.
    const std::span bytes(frame.get(), longest);
    for (const uint32_t place : {0u, header::mac}) formats::put(bytes, place, device.mac_addr);
    formats::put(bytes, header::macs, formats::swapped(own_type));

    const uint32_t min = shortest - header::crc;
    own.blast = {.frame = frame, .min = min, .max = longest - header::crc, .curr_len = min};
    return nullptr;
}

const char* traffic::stop_burst(lm_device& device) {
    constexpr int patience_ms = 100;
    lm_blast_t& blast = state_of(device).blast;
    if (!blast.frame) return nullptr;

    const lm_bd_chain_t& chain = device.rings.tx[0];
    blast.curr_len = 0;
    for (int ms = 0; ms < patience_ms; ++ms) {
        um_isr_handler(device);
        if (!chain.pending && blast.received.packets >= blast.sent.packets) break;
        os_if_mdelay(1);
    }
    if (chain.pending) return "The adapter doesn't complete the frames that it was given";

    blast.frame = nullptr;
    return nullptr;
}
