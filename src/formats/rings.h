// The 16-byte entries of the rings that a driver shares with the chip, and the doorbells that announce them.
#pragma once
#include <cstdint>

inline constexpr uint16_t entry_type_mask = 0x3F; // of the first word of every entry

enum bd_type : uint8_t {
    TX_BD_SHORT = 0,
    TX_BD_EMPTY = 1,
    RX_PROD_PKT = 4,
    RX_PROD_BFR = 5,
    RX_PROD_AGG = 6,
    TX_BD_LONG = 16, // its extension follows
};

enum cmpl_type : uint8_t {
    TX_L2 = 0,
    RX_L2 = 17, // two entries, as the start and the end of an aggregation are
    RX_AGG = 18,
    RX_TPA_START = 19,
    RX_TPA_END = 21,
    STAT_EJECT = 26,
    HWRM_DONE = 32,
    REMOTE_DRV_REQ = 34,
    REMOTE_DRV_RES = 36,
    ERROR_STATUS = 48,
};

// A piece of a frame to send, or a buffer to receive in.
struct ring_bd {
    enum : uint16_t { packet_end = 0x40, count_shift = 8, count_mask = 0x1F00, hint_shift = 13, coalesce_now = 0x8000 };
    enum : uint16_t { sop_pad = 0x40, eop_pad = 0x80, pad_bytes = 2 }; // of a buffer

    uint16_t flags_type, len;
    uint32_t opaque; // comes back in the completion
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

    uint16_t lflags, hdr_sz; // the headers that each segment repeats, in units of two bytes
    uint32_t mss;
    uint16_t unused, cfa_action;
    uint32_t cfa_meta; // a tag in its low half
};

// What cfa_meta chooses a tag's TPID from; the choice behind the last is that of the register.
inline constexpr uint16_t fixed_tpids[] = {0x88A8, 0x8100, 0x9100, 0x9200, 0x9300};
inline constexpr uint32_t tpid_register = 0x242F028;

// Every completion begins so. V is 1 on the chip's first pass over a ring, and flips with each further one.
struct completion {
    enum : uint16_t { error_summary = 0x40, pushed = 0x80, placement_shift = 7, itype_shift = 12 };
    enum placed : uint8_t { whole = 0, jumbo = 1, hds = 2, gro_jumbo = 5, gro_hds = 6 };
    enum itype : uint8_t { other = 0, tcp = 2, udp = 3, fcoe = 4, roce = 5, ptp = 8, ptp_stamped = 9 };
    enum tx_error : uint8_t { bad_format = 4, zero_length = 0x10, too_long = 0x20, dma = 0x40, short_hint = 0x80 };
    enum : uint8_t { buffer_error = 0xE }; // the field of which bad_format is a value

    uint16_t flags_type, len;
    uint32_t opaque;
    uint8_t info_v; // above V: a sent packet's errors, or how many aggregation buffers follow
    uint8_t hash_type;
    uint16_t unused;
    uint32_t hash;

    uint8_t type() const { return flags_type & entry_type_mask; }
    uint8_t placement() const { return flags_type >> placement_shift & 7; }
    uint8_t aggregation_buffers() const { return info_v >> 1 & (type() == RX_TPA_END ? 0x3F : 0x1F); }
};

// The second entry of a receive completion.
struct completion_tail {
    // A sum's bit in flags2 says that it was checked, the one four places higher in errors_v2 that it is wrong.
    enum : uint16_t { ip_sum = 1, l4_sum = 2, tunnel_ip_sum = 4, tunnel_l4_sum = 8, sum_error_shift = 4 };
    enum : uint16_t { format_shift = 4, tag_format = 1, ipv6 = 0x100 };                                 // flags2
    enum : uint16_t { buffer_error = 0xE, crc_error = 0x100, tunnel_error = 0xE00, any_error = 0xFFE }; // errors_v2

    uint32_t flags2, metadata; // a stripped tag: TPID << 16 | TCI
    uint16_t errors_v2, cfa_code;
    uint32_t cfa_word;
};

inline constexpr uint32_t phase_byte = 8;

// The rings of one number share a window of BAR 1; the top byte of what is written there tells which is meant.
namespace doorbell {

inline constexpr uint32_t window = 128, index_mask = 0xFFFFFF;
inline constexpr uint32_t transmit = 0, receive = 0x10 << 24, arm = 0x24 << 24, consumed = 0x2C << 24;
inline constexpr uint32_t push = 0x40 << 24, push_count_mask = 0xF << 24; // the packet follows, from offset 4 on

}
