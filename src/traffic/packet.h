// The packet record: a frame, and what the driver is to do with it or has found out about it.
#pragma once
#include "formats/frames/fields.h"
#include <array>
#include <memory>
#include <optional>

// clang-format off
enum : uint32_t {
    TX_FLAG_INSERT_VLAN = 1 << 0,   TX_FLAG_IP_XSUM     = 1 << 1,   TX_FLAG_L4_XSUM     = 1 << 2,
    TX_FLAG_NO_CRC_GEN  = 1 << 3,   TX_FLAG_COALESCE    = 1 << 4,   TX_FLAG_TCP_LSO     = 1 << 5,
    TX_FLAG_FRAG_LIST   = 1 << 6,   TX_FLAG_TORIX       = 1 << 7,   TX_FLAG_TORIX2      = 1 << 8,
    TX_FLAG_VNTAG       = 1 << 9,   TX_FLAG_TUN_IP_XSUM = 1 << 10,  TX_FLAG_LSO_VARIANT = 1 << 11,
    TX_FLAG_TUN_ENCAP   = 1 << 12,  TX_FLAG_TIME_STAMP  = 1 << 13,  TX_FLAG_FCOE_CRC    = 1 << 16,
    TX_FLAG_ROCE_CRC    = 1 << 17,  TX_FLAG_PUSH        = 1 << 18,  TX_FLAG_CONTIG_BUF  = 1 << 19,
};

enum : uint32_t {
    RX_FLAG_VLAN_TAG           = 1 << 0,   RX_FLAG_IP_XSUM             = 1 << 1,   RX_FLAG_TCP         = 1 << 2,
    RX_FLAG_L4_XSUM            = 1 << 3,   RX_FLAG_CRC                 = 1 << 4,   RX_FLAG_FRAG_LIST   = 1 << 5,
    RX_FLAG_TORIX_HDR_INCLUDED = 1 << 6,   RX_FLAG_TORIX2_HDR_INCLUDED = 1 << 7,   RX_FLAG_VNTAG       = 1 << 8,
    RX_FLAG_TUN_IP_XSUM        = 1 << 9,   RX_FLAG_TUN_L4_XSUM         = 1 << 10,  RX_FLAG_UDP         = 1 << 11,
    RX_FLAG_FCOE               = 1 << 12,  RX_FLAG_ROCE                = 1 << 13,  RX_FLAG_INNER_CRC   = 1 << 14,
    RX_FLAG_JUMBO              = 1 << 16,  RX_FLAG_HDS                 = 1 << 17,  RX_FLAG_GRO_JUMBO   = 1 << 18,
    RX_FLAG_GRO_HDS            = 1 << 19,  RX_FLAG_VLAN_EXTRACT        = 1 << 20,  RX_FLAG_PTP         = 1 << 21,
    RX_FLAG_PTP_STAMP          = 1 << 22,  RX_FLAG_INNER_IPV4          = 1 << 23,  RX_FLAG_INNER_IPV6  = 1 << 24,
};
// clang-format on

// Outer headers for the adapter to insert: the encapsulation part in bytes 0 to 67, then the source part.
using l2_tun_encap_t = std::array<uint8_t, 96>;

struct l2_packet_t {
    enum class direction : uint8_t { transmit = 1, received = 2 };

    direction origin = direction::transmit;
    uint32_t length = 0;   // of a received frame: without its CRC
    uint32_t pipe = 0;     // the ring
    uint16_t vlan_tci = 0; // to insert, or taken out by the adapter

    // The frame: a piece for each buffer descriptor, or the buffers that it came in. Those of a transmit record lie
    // where the adapter reaches them, at their addresses; none is empty, and they adjoin unless it is in fragment form.
    std::vector<std::span<uint8_t>> pieces;
    std::shared_ptr<uint8_t[]> memory; // keeps the pieces; null in a record over a ring's buffers

    struct {
        uint32_t flags = 0;
        uint16_t vlan_tpid = 0, tcp_mss = 0;
        uint8_t tcp_opt_size = 0, ipg = 0, torix_val = 0;
        uint8_t status = 1; // 0 while the adapter has it
        uint32_t vntag_val = 0, tseq = 0;
        l2_tun_encap_t tun_encap{};
    } tx; // all 0 in a received record, as rx is in the other

    struct {
        uint32_t flags = 0;
        uint16_t ip_checksum = 0, l4_checksum = 0, hash_type = 0;
        uint8_t agg_num = 0;
        uint32_t crc = 0; // the four bytes behind the frame, the first one highest
        uint32_t hash = 0, err_sts = 0, hw_status = 0, vntag_val = 0, ring = 0, hds_hdr_len = 0;
        uint32_t metadata = 0, meta_format = 0, tpa_ts = 0, tpa_offset = 0, cfa_code = 0, cfa_hash0 = 0, cfa_hash1 = 0;
        uint32_t descriptor = 0; // of its ring, while it lies in that one's buffers
    } rx;

    bool is_received() const { return origin == direction::received; }
};

namespace traffic {

// Scripts and rings share a record. Its bytes never move: who holds it may hand their addresses to the adapter,
// whatever a script frees or splits meanwhile.
using packet = std::shared_ptr<l2_packet_t>;

inline constexpr uint32_t most_pieces = 33, longest_frame = 0xFFFF, longest_push = 512;
inline constexpr uint32_t torix_length = 12, torix2_length = 16;

uint32_t total_of(const l2_packet_t& record); // of its pieces

// The frame in one piece: where it lies, or gathered into ROOM.
formats::bytes frame_of(const l2_packet_t& record, std::vector<uint8_t>& room);
uint32_t stacking_header_length(const l2_packet_t& record);                 // as its flags say
formats::bytes bare_frame(const l2_packet_t& record, formats::bytes frame); // without that header and our own CRC
std::string address_text(const void* place);                                // the low and the high half
std::string fragment_addresses(const l2_packet_t& record);

}

// Memory that the adapter reaches, for one frame or several. Null, with a message: there is none.
std::shared_ptr<uint8_t[]> l2_bmgmt_alloc_buffer(size_t size);

bool l2_main_is_frag_form(const l2_packet_t& record);
uint8_t* l2_main_get_byte(const l2_packet_t& record, uint32_t index); // null: beyond the frame

struct l2_crc_t {
    uint32_t stored, computed;
};
std::optional<l2_crc_t> l2_main_check_crc(const l2_packet_t& record); // nothing: it carries no Ethernet CRC

// New records with bytes of their own; null when there is no memory.
traffic::packet l2_main_duplicate_packet(const l2_packet_t& record); // gathers fragments into one
traffic::packet l2_main_convert_rx_to_tx(const l2_packet_t& record);
traffic::packet l2_main_fragment_frame(const traffic::packet& record, bool contiguous); // null too if received
traffic::packet l2_main_genmagic(std::span<const uint8_t, 6> mac, uint32_t offset);

void l2_main_free_packet(traffic::packet& record); // lets go of it; a ring that still sends it keeps it alive

// False when the record isn't of the kind that takes it.
bool l2_main_set_bd_lengths(l2_packet_t& record, std::span<const uint32_t> lengths);
bool l2_main_set_push(l2_packet_t& record);
bool l2_main_set_lso(l2_packet_t& record, uint16_t mss, uint8_t option_words, bool variant);
bool l2_main_set_pipe(l2_packet_t& record, uint32_t pipe);
bool l2_main_set_rx_torix_flag(l2_packet_t& record, uint32_t header_length);

formats::field_list l2_main_decode_and_dump_pkt(const l2_packet_t& record);
void l2_main_dump_pkt_attributes(const l2_packet_t& record, formats::field_list& out);
