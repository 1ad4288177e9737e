// Structures in the firmware's memory that help to debug the firmware: the anchors, which say where other data is, the
// memory map, the traces, and the history of HWRM requests.
#pragma once
#include <cstdint>
#include <optional>

namespace firmware {

inline constexpr uint32_t scratchpad = 0x00100000, longest_scratchpad = 0xA0000;
// Each of these two words of the firmware's memory contains the address of a header, from which all other data is
// found.
inline constexpr uint32_t rodod_anchor = scratchpad + 0x1FC, srt_anchor = 0;

// Returns the register through which the host can read the word at ADDRESS of the scratchpad, or 0 if ADDRESS isn't in
// the scratchpad. ADDRESS may also be an offset from the start of the scratchpad, because some firmware stores offsets
// instead of addresses.
constexpr uint32_t scratchpad_register(uint32_t address) {
    constexpr uint32_t as_host_sees_it = 0x03100000;
    const uint32_t offset = address < scratchpad ? address : address - scratchpad;
    return offset < longest_scratchpad ? as_host_sees_it + offset : 0;
}

inline constexpr uint32_t thermal_signature = 0x54454D50;

// Registers of the management processor, at the addresses that the host uses.
inline constexpr uint32_t control_register = 0x03040000, control_reset = 1 << 0, control_halt = 1 << 1;
inline constexpr uint32_t state_register = 0x03040004;
// This register counts tenths of a second. The firmware uses it for the time stamps in its records.
inline constexpr uint32_t time_register = 0x030400B0;

struct mem_info {
    static constexpr uint32_t valid = 0x4D656D49;
    uint32_t signature, regions;
    uint16_t count, unused;
};

struct mem_region {
    static constexpr uint32_t readable = 1, writable = 2, cacheable = 4;
    uint32_t unused, start, size, flags;

    constexpr bool holds(uint32_t address, uint32_t length) const {
        return address >= start && length <= size && address - start <= size - length;
    }
};

// The start of a trace: a ring that contains either text or register accesses. CURSOR is the address at which the
// firmware writes next.
struct trace_head {
    static constexpr uint32_t valid = 0xABCD1234;
    uint32_t magic, cursor;
};
// If the firmware isn't in its debug mode, it stores this value instead of the address of a trace.
inline constexpr uint32_t no_debug_mode = 0xDEADDEAD;

struct register_access {
    // The first record is at offset sizeof(register_access) of the ring.
    static constexpr uint32_t ring_size = 0x600, writes = 1u << 31;
    uint32_t number, address, value; // if the address is 0, the record is empty
};

struct ape_trace_anchor {
    static constexpr uint32_t address = 0x6112453C, valid = 0x41504554;
    uint32_t signature, start, size; // START is the address that the APE uses
};

struct uart_control {
    static constexpr uint32_t valid = 0x55415254;
    static constexpr uint32_t crt = 1, srt = 2, chosen = 4, flush = 8;
    uint32_t signature, flags, unused[2];
};

struct hwrm_history {
    static constexpr uint32_t valid = 0x12345678, type_filter_dwords = 25, vf_filter_dwords = 4;
    uint32_t magic;
    uint8_t count, current; // CURRENT is the entry that is written next
    uint16_t unused;
    uint32_t entries, pf_mask, channel; // the functions in PF_MASK are recorded, and CHANNEL unless it is 0
    uint32_t type_filter, vf_filter;    // addresses of bitmaps; a request isn't recorded if its bit is set
};

struct hwrm_history_entry {
    static constexpr uint16_t response = 0xBEEF;
    uint32_t time; // 0 if the entry is empty
    uint16_t length_and_channel, code;
    uint8_t message[128];

    constexpr uint32_t length() const { return length_and_channel & 0x7Fu ? length_and_channel & 0x7Fu : 128; }
    constexpr uint32_t channel() const { return length_and_channel >> 7u; }
};

// The type filter says which HWRM requests the history leaves out. Returns the number of the bit that the filter has
// for a request. Only the lowest and the highest request numbers have a bit: for all others, returns nothing. The
// requests 0x0220 and 0xFF10 share a bit.
constexpr std::optional<uint32_t> filter_bit(uint32_t type) {
    if (type <= 0x0220) return type;
    if (type >= 0xFF10 && type <= 0xFFFF) return type - 0xFCF0;
    return {};
}

// The requests that aren't recorded by default. They are so frequent that the history would contain hardly anything
// else: mainly requests for statistics, for debugging and for the NVRAM.
struct type_range {
    uint16_t first, last;
};
inline constexpr type_range default_filter[] = {{0x0018, 0x0018}, {0x0023, 0x0023}, {0x00B4, 0x00B4}, {0x0024, 0x0024},
                                                {0x00B2, 0x00B2}, {0x0106, 0x0106}, {0x0037, 0x0037}, {0x00BD, 0x00BD},
                                                {0x0204, 0x0204}, {0xFF10, 0xFF2B}, {0xFFEC, 0xFFFF}};

}
