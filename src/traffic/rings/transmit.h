// Writes a packet into a transmit ring, and takes the packet's descriptor back when the chip has sent it.
#pragma once
#include "formats/rings.h"
#include "traffic/descriptors.h"

// What the chip is asked to do with a packet.
struct lm_tx_info_t {
    tx_bd_extension extension{}; // without the VLAN tag and the action record, which lm_send_packet adds
    bool coalesce_now = false, push = false, insert_tag = false, encapsulate = false;
    uint32_t spare_entries = 1; // the number of entries that must stay free in the ring after this packet
};

// The pieces of memory that hold a packet.
struct lm_frag_list_t {
    std::span<const std::span<uint8_t>> fragments;
    uint32_t size = 0;
};

enum class send_result { sent, no_push, no_room, refused };

// Sends the packet whose record is in DESCRIPTOR. If the packet can't be sent, the ring stays as it was.
send_result lm_send_packet(lm_device& device, lm_packet_t& descriptor, const lm_frag_list_t& list,
                           const lm_tx_info_t& info);

// Appends to OUT the descriptors of the packets that the chip has sent. Stops at the first completion of another kind.
void lm_get_packets_sent(lm_device& device, uint32_t cmp_ring, traffic::packet_list& out);

namespace traffic {

inline constexpr uint32_t most_sending_rings = 512; // because a completion names its ring in nine bits

uint16_t length_hint(uint32_t length); // the bits of flags_type that tell the chip the packet's approximate length

// The number by which a completion names its packet. It holds the packet's length, its ring and a counter.
constexpr uint32_t packet_opaque(uint32_t length, uint32_t ring, uint8_t counter) {
    return length << 17 | ring << 8 | counter;
}
constexpr uint32_t length_of_packet(uint32_t opaque) { return opaque >> 17; }
constexpr uint32_t ring_of_packet(uint32_t opaque) { return opaque >> 8 & (most_sending_rings - 1); }

}
