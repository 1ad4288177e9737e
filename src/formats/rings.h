// The entries of the rings that a driver shares with the chip, and the doorbells. A ring is a queue in host memory, and
// each entry has 16 bytes. A doorbell is the register that tells the chip of new entries.
#pragma once
#include <cstdint>

inline constexpr uint16_t entry_type_mask = 0x3F; // the bits of an entry's first word that contain its type

enum bd_type : uint8_t {
    TX_BD_SHORT = 0,
    TX_BD_EMPTY = 1,
    RX_PROD_PKT = 4,
    RX_PROD_BFR = 5,
    RX_PROD_AGG = 6,
    TX_BD_LONG = 16, // a tx_bd_extension follows
};

enum cmpl_type : uint8_t {
    TX_L2 = 0,
    RX_L2 = 17, // has two entries, as RX_TPA_START and RX_TPA_END have
    RX_AGG = 18,
    RX_TPA_START = 19,
    RX_TPA_END = 21,
    STAT_EJECT = 26,
    HWRM_DONE = 32,
    REMOTE_DRV_REQ = 34,
    REMOTE_DRV_RES = 36,
    ERROR_STATUS = 48,
};

// A descriptor: it contains the address of a part of a frame that is sent, or of a buffer for received frames.
struct ring_bd {
    enum : uint16_t { packet_end = 0x40, count_shift = 8, count_mask = 0x1F00, hint_shift = 13, coalesce_now = 0x8000 };
    enum : uint16_t { sop_pad = 0x40, eop_pad = 0x80, pad_bytes = 2 }; // only for receive buffers

    uint16_t flags_type, len;
    uint32_t opaque; // the chip copies it to the completion
    uint64_t address;
};

struct tx_bd_extension {
    // clang-format off
    enum : uint16_t {
        l4_checksum = 0x1,  ip_checksum = 0x2,  own_crc = 0x4,  time_stamp = 0x8,  tunnel_ip_checksum = 0x10,
        segment = 0x20,  segment_variant = 0x40,  segment_tunnel = 0x80,  roce_crc = 0x100,  fcoe_crc = 0x200,
    };
    // clang-format on
    enum : uint32_t { insert_tag = 1 << 28, tpid_shift = 16, mss_mask = 0x7FFF };

    uint16_t lflags, hdr_sz; // HDR_SZ is the length of the headers that each segment repeats, in units of two bytes
    uint32_t mss;
    uint16_t unused, cfa_action;
    uint32_t cfa_meta; // the low half contains a VLAN tag
};

// cfa_meta contains the number of the TPID for the VLAN tag: an index of this array or, if the number is the size of
// the array, the TPID in the register tpid_register.
inline constexpr uint16_t fixed_tpids[] = {0x88A8, 0x8100, 0x9100, 0x9200, 0x9300};
inline constexpr uint32_t tpid_register = 0x242F028;

// The start of every completion. The lowest bit of info_v, called V, tells new completions from old ones: the chip
// writes 1 when it fills the ring for the first time, then 0, then 1 again, and so on.
struct completion {
    enum : uint16_t { error_summary = 0x40, pushed = 0x80, placement_shift = 7, itype_shift = 12 };
    enum placed : uint8_t { whole = 0, jumbo = 1, hds = 2, gro_jumbo = 5, gro_hds = 6 };
    enum itype : uint8_t { other = 0, tcp = 2, udp = 3, fcoe = 4, roce = 5, ptp = 8, ptp_stamped = 9 };
    enum tx_error : uint8_t { bad_format = 4, zero_length = 0x10, too_long = 0x20, dma = 0x40, short_hint = 0x80 };
    enum : uint8_t { buffer_error = 0xE }; // bad_format is one of the values of this field

    uint16_t flags_type, len;
    uint32_t opaque;
    // The lowest bit is V, which marks new completions. The other bits are the errors of a sent packet, or a received
    // packet's number of aggregation buffers.
    uint8_t info_v;
    uint8_t hash_type;
    uint16_t unused;
    uint32_t hash;

    uint8_t type() const { return flags_type & entry_type_mask; }
    uint8_t placement() const { return flags_type >> placement_shift & 7; }
    uint8_t aggregation_buffers() const { return info_v >> 1 & (type() == RX_TPA_END ? 0x3F : 0x1F); }
};

// The second entry of a receive completion.
struct completion_tail {
    // If the chip has checked a checksum, the checksum's bit in flags2 is set. If the checksum is wrong, the bit four
    // places higher in errors_v2 is set, too.
    enum : uint16_t { ip_sum = 1, l4_sum = 2, tunnel_ip_sum = 4, tunnel_l4_sum = 8, sum_error_shift = 4 };
    enum : uint16_t { format_shift = 4, tag_format = 1, ipv6 = 0x100 };                                 // flags2
    enum : uint16_t { buffer_error = 0xE, crc_error = 0x100, tunnel_error = 0xE00, any_error = 0xFFE }; // errors_v2

    uint32_t flags2, metadata; // METADATA is a VLAN tag that the chip has removed from the frame: TPID << 16 | TCI
    uint16_t errors_v2, cfa_code;
    uint32_t cfa_word;
};

// The offset in a completion of the byte info_v, whose lowest bit tells new completions from old ones.
inline constexpr uint32_t phase_byte = 8;

// The transmit ring, the receive ring and the completion ring with the same number share a window in BAR 1. The highest
// byte of the value that is written to the window says which of the rings is meant.
namespace doorbell {

inline constexpr uint32_t window = 128, index_mask = 0xFFFFFF;
inline constexpr uint32_t transmit = 0, receive = 0x10 << 24, arm = 0x24 << 24, consumed = 0x2C << 24;
inline constexpr uint32_t push = 0x40 << 24, push_count_mask = 0xF << 24; // the packet follows at offset 4

}
