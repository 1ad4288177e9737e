// The classification engine (CFA) decides what happens to each packet. The chip has one for each direction, receive and
// transmit. This file reads and writes the engines' registers and memories, and gives out free entries of their tables.
// In this module, a function that returns a status returns 0 if all went well, or 1 if the request was refused or
// failed.
#pragma once
#include "chip/chip_id.h"
#include "classify/addresses.h"
#include "formats/bits.h"
#include <optional>

namespace classify {

enum engine : uint8_t { rx, tx };

// If a function's INDEX is any_index, the function chooses a free entry and marks it as taken. If INDEX is the number
// of an entry, the function uses this entry, but doesn't mark it as taken.
inline constexpr uint32_t any_index = 0xFFFF;

inline bool is_p4(const lm_device& device) { return device.driver_flag & chip::p4; }
uint32_t pci_function(const lm_device& device);

// ADDRESS is the address that a register or a memory has in the receive engine, even if SIDE is the transmit engine.
uint32_t read(lm_device& device, engine side, uint32_t address);
void read(lm_device& device, engine side, uint32_t address, std::span<uint32_t> words);
void write(lm_device& device, engine side, uint32_t address, uint32_t value);
void write(lm_device& device, engine side, uint32_t address, std::span<const uint32_t> words);
void change(lm_device& device, engine side, uint32_t address, uint32_t mask, uint32_t value);
void flush(lm_device& device); // waits until the chip has received all writes

// A table whose records are smaller than the lines in which the memory is written. write_packed reads the line that
// holds record NUMBER, changes this record, and writes the line with the record's neighbours.
struct packed_table {
    uint32_t base;
    uint8_t bits, line_bytes = 8;
};
void write_packed(lm_device& device, engine side, const packed_table& table, uint32_t number, uint64_t value);

// A table of the engine, and how many free entries in a row take_index must find in it (RUN).
struct table_use {
    std::span<uint32_t> bitmap;
    uint32_t entries;
    const char* name = nullptr; // the function that the message about an invalid index names; null for no message
    uint8_t run = 1;
    uint32_t align_mask = 0;
};
// Returns INDEX if it is a valid index. If INDEX is any_index, take_index finds RUN free entries in a row, marks them
// as taken, and returns the index of the first one. Returns nothing if there are none.
std::optional<uint32_t> take_index(const lm_device& device, const table_use& table, uint32_t index);

}

// Marks RUN free entries in a row as taken, and returns the index of the first one, or -1 if there are none. The
// entries are always in the same 32-bit word of the bitmap.
int32_t lm_cfa_alloc_idx(std::span<uint32_t> bitmap, uint8_t run = 1, uint32_t align_mask = 0);
void lm_cfa_free_idx(std::span<uint32_t> bitmap, uint32_t index, uint8_t run = 1);
