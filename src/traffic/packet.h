// A packet record holds a frame. If the frame is to be sent, the record says how. If the frame was received, the record
// says what the adapter has found out about it.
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

// Outer headers that the adapter is to put before a frame. Bytes 0 to 67 describe the encapsulation, and the other
// bytes the source.
using l2_tun_encap_t = std::array<uint8_t, 96>;

struct l2_packet_t {
    enum class direction : uint8_t { transmit = 1, received = 2 };

    direction origin = direction::transmit;
    uint32_t length = 0;   // for a received frame, without the CRC
    uint32_t pipe = 0;     // the number of the ring
    uint16_t vlan_tci = 0; // the outermost VLAN tag of a frame to send, or the tag that the adapter has removed

    // The bytes of the frame. There is a piece for each buffer descriptor, or for each buffer in which the frame was
    // received. No piece is empty. The pieces of a transmit record are in memory that the adapter can read. They follow
    // each other without gaps, unless the record is in fragment form (see l2_main_is_frag_form).
    std::vector<std::span<uint8_t>> pieces;
    // Owns the bytes of the pieces. It is null while they are in the buffers of a receive ring.
    std::shared_ptr<uint8_t[]> memory;

    struct {
        uint32_t flags = 0;
        uint16_t vlan_tpid = 0, tcp_mss = 0;
        uint8_t tcp_opt_size = 0, ipg = 0, torix_val = 0;
        uint8_t status = 1; // 0 while the adapter is sending the packet, and in a new magic packet
        uint32_t vntag_val = 0, tseq = 0;
        l2_tun_encap_t tun_encap{};
    } tx; // how to send the frame; the member rx is only used in received records

    struct {
        uint32_t flags = 0;
        uint16_t ip_checksum = 0, l4_checksum = 0, hash_type = 0;
        uint8_t agg_num = 0;
        uint32_t crc = 0; // the four bytes after the frame; the first one is the highest
        uint32_t hash = 0, err_sts = 0, hw_status = 0, vntag_val = 0, ring = 0, hds_hdr_len = 0;
        uint32_t metadata = 0, meta_format = 0, tpa_ts = 0, tpa_offset = 0, cfa_code = 0, cfa_hash0 = 0, cfa_hash1 = 0;
        uint32_t descriptor = 0; // the index of the ring's descriptor, while the frame is in the ring's buffers
    } rx;

    bool is_received() const { return origin == direction::received; }
};

namespace traffic {

// Scripts and rings share a record. The bytes of a frame never move in memory, so the adapter can read them even if a
// script frees or splits the packet meanwhile.
using packet = std::shared_ptr<l2_packet_t>;

inline constexpr uint32_t most_pieces = 33, longest_frame = 0xFFFF, longest_push = 512;
inline constexpr uint32_t torix_length = 12, torix2_length = 16;

uint32_t total_of(const l2_packet_t& record); // the number of bytes in all pieces

// Returns the frame as one piece. If the frame's pieces aren't adjacent in memory, they are copied into ROOM.
formats::bytes frame_of(const l2_packet_t& record, std::vector<uint8_t>& room);
// Returns the length of the frame's stacking header, or 0 if the record's flags name no such header.
uint32_t stacking_header_length(const l2_packet_t& record);
// Returns the frame without its stacking header, and without a CRC that the tool has written.
formats::bytes bare_frame(const l2_packet_t& record, formats::bytes frame);
// Returns the address of a byte of the frame. If the packet is to be sent, this is the address at which the adapter
// reads the byte. A received packet can be in memory that the adapter can't reach, so this is the program's own
// address.
uint64_t address_of(const l2_packet_t& record, const uint8_t* byte);
// Returns an address as a text of two numbers: the lower half of the address, then the upper half.
std::string address_text(uint64_t address);
std::string fragment_addresses(const l2_packet_t& record);

}

// Allocates memory that the adapter can read, for one or more frames. If there is none, prints a message and returns
// null.
std::shared_ptr<uint8_t[]> l2_bmgmt_alloc_buffer(size_t size);

bool l2_main_is_frag_form(const l2_packet_t& record);
uint8_t* l2_main_get_byte(const l2_packet_t& record, uint32_t index); // null if INDEX is beyond the frame

struct l2_crc_t {
    uint32_t stored, computed;
};
std::optional<l2_crc_t> l2_main_check_crc(const l2_packet_t& record); // nothing if the record has no Ethernet CRC

// Each of these returns a new record with its own copy of the frame, or null if memory runs out.
traffic::packet l2_main_duplicate_packet(const l2_packet_t& record); // joins fragments into one piece
traffic::packet l2_main_convert_rx_to_tx(const l2_packet_t& record);
// Splits the frame into fragments. If RECORD is split already, returns RECORD itself. If it was received, returns null.
traffic::packet l2_main_fragment_frame(const traffic::packet& record, bool contiguous);
traffic::packet l2_main_genmagic(std::span<const uint8_t, 6> mac, uint32_t offset);

// Gives up this reference to the record. If a ring is still sending the packet, the record exists until the ring has
// finished.
void l2_main_free_packet(traffic::packet& record);

// Each of these changes a record, or returns false if the change isn't possible. The last function is for received
// records, and the others are for records that will be sent.
bool l2_main_set_bd_lengths(l2_packet_t& record, std::span<const uint32_t> lengths);
bool l2_main_set_push(l2_packet_t& record);
bool l2_main_set_lso(l2_packet_t& record, uint16_t mss, uint8_t option_words, bool variant);
bool l2_main_set_pipe(l2_packet_t& record, uint32_t pipe);
bool l2_main_set_rx_torix_flag(l2_packet_t& record, uint32_t header_length);

formats::field_list l2_main_decode_and_dump_pkt(const l2_packet_t& record);
void l2_main_dump_pkt_attributes(const l2_packet_t& record, formats::field_list& out);
