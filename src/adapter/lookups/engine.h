// One of the two classification engines (CFA), the parts of the chip that decide where a frame is sent. An engine has
// registers, whose addresses are given here as offsets, and TCAMs, memories that can be searched for a key.
#pragma once
#include "adapter/chip.h"
#include "adapter/parts/tcams.h"
#include "formats/bits.h"
#include <optional>

namespace adapter {

struct Engine {
    enum Side : uint8_t { receive, transmit };
    static constexpr uint32_t sram = 0xC0000; // the engine's memory for records and counters

    Chip& chip;
    const Side side;
    Tcams& tcams = chip.own<Tcams>();

    // Whether search keys have 12 bits, not 8, for the number of the port or transmit ring that a frame comes from.
    bool is_wide() const { return chip.model.chip == chip_cfg::skarrow; }

    uint32_t read(uint32_t offset) const { return chip.registers.read(base() + offset); }
    void write(uint32_t offset, uint32_t value) const { chip.registers.write(base() + offset, value); }
    uint32_t& stored(uint32_t offset) const { return chip.registers.stored(base() + offset); }
    template <size_t count> std::array<uint32_t, count> read_row(uint32_t offset) const {
        std::array<uint32_t, count> words;
        for (uint32_t i = 0; i < count; ++i) words[i] = read(offset + 4 * i);
        return words;
    }

private:
    uint32_t base() const { return side == receive ? receive_engine : transmit_engine; }
};

// The place of a record in an engine's SRAM, which is divided into regions.
struct RecordPlace {
    uint32_t region; // the content of the control register for the region that has the record
    uint32_t number; // counted from the start of this region
};

// Returns the place of the record with the number POINTER, or nothing if there is none. Each region has a control
// register, and the first one is at REGIONS. The numbers of the records go on from one region to the next. SIZE_CODE is
// the field that says how many records a region has: UNIT << SIZE_CODE, or none if the field is 0.
inline std::optional<RecordPlace> find_record(const Engine& engine, uint32_t regions, formats::field size_code,
                                              uint32_t unit, uint32_t pointer) {
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t region = engine.read(regions + 4 * i), code = formats::get(region, size_code);
        const uint32_t count = code != 0 ? unit << code : 0;
        if (pointer < count) return RecordPlace{region, pointer};
        pointer -= count;
    }
    return {};
}

// Whether a TCAM's entry matches KEY. Only the bits that are set in the entry's mask are compared.
inline bool matches(const Table::Entry& entry, std::span<const uint32_t> key) {
    for (size_t i = 0; i < std::min(key.size(), entry.data.size()); ++i)
        if ((key[i] ^ entry.data[i]) & entry.mask[i]) return false;
    return true;
}

// Returns the index of the first entry that matches KEY, or nothing. VALID is the field that marks an entry as valid.
inline std::optional<uint32_t> lowest_match(const Table& tcam, std::span<const uint32_t> key, formats::field valid) {
    for (const auto& [index, entry] : tcam.entries()) {
        if (matches(entry, key) && formats::get(entry.data, valid)) return index;
    }
    return {};
}

}
