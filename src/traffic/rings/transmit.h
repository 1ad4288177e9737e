// Turning a packet into transmit entries, and taking them back when the chip is done.
#pragma once
#include "formats/rings.h"
#include "traffic/descriptors.h"

// What the chip is to do with a packet.
struct lm_tx_info_t {
    tx_bd_extension extension{}; // but for the tag and the action record
    bool coalesce_now = false, push = false, insert_tag = false, encapsulate = false;
    uint32_t spare_entries = 1; // that the ring must have beside the packet's own
};

// Where a packet's bytes lie. The chip reaches them at our addresses.
struct lm_frag_list_t {
    std::span<const std::span<uint8_t>> fragments;
    uint32_t size = 0;
};

enum class send_result { sent, no_push, no_room, refused };

// DESCRIPTOR holds the record. Nothing is produced unless the packet is sent.
send_result lm_send_packet(lm_device& device, lm_packet_t& descriptor, const lm_frag_list_t& list,
                           const lm_tx_info_t& info);

// Appends the descriptors that have completed to OUT.
void lm_get_packets_sent(lm_device& device, uint32_t cmp_ring, traffic::packet_list& out);

namespace traffic {

inline constexpr uint32_t most_sending_rings = 512; // a completion names its ring in nine bits

uint16_t length_hint(uint32_t length); // in its place in flags_type

constexpr uint32_t packet_opaque(uint32_t length, uint32_t ring, uint8_t counter) {
    return length << 17 | ring << 8 | counter;
}
constexpr uint32_t length_of_packet(uint32_t opaque) { return opaque >> 17; }
constexpr uint32_t ring_of_packet(uint32_t opaque) { return opaque >> 8 & (most_sending_rings - 1); }

}
