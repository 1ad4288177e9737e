// The classification engine (CFA), once for each direction: how its words are reached and its entries handed out.
// Throughout this room 0 means done and 1 refused, with nothing written.
#pragma once
#include "chip/chip_id.h"
#include "formats/bits.h"
#include <optional>

namespace classify {

enum engine : uint8_t { rx, tx };

inline constexpr uint32_t any_index = 0xFFFF; // asks for a free entry; an index that is given isn't marked as taken

inline bool is_p4(const lm_device& device) { return device.driver_flag & chip::p4; }
uint32_t pci_function(const lm_device& device);

// Addresses are those of the receive engine.
uint32_t read(lm_device& device, engine side, uint32_t address);
void read(lm_device& device, engine side, uint32_t address, std::span<uint32_t> words);
void write(lm_device& device, engine side, uint32_t address, uint32_t value);
void write(lm_device& device, engine side, uint32_t address, std::span<const uint32_t> words);
void change(lm_device& device, engine side, uint32_t address, uint32_t mask, uint32_t value);
void flush(lm_device& device); // posted writes

// The memories take whole lines: record NUMBER of BITS each, in a table at BASE, is written with its neighbours.
struct packed_table {
    uint32_t base;
    uint8_t bits, line_bytes = 8;
};
void write_packed(lm_device& device, engine side, const packed_table& table, uint32_t number, uint64_t value);

// RUN entries in a row of a table: those asked for, or free ones among the bitmap's first ENTRIES.
struct table_use {
    std::span<uint32_t> bitmap;
    uint32_t entries;
    const char* name = nullptr; // of the writer that complains about an index behind the end
    uint8_t run = 1;
    uint32_t align_mask = 0;
};
std::optional<uint32_t> take_index(const lm_device& device, const table_use& table, uint32_t index);

}

// A run never crosses a word of the bitmap. -1: there is none.
int32_t lm_cfa_alloc_idx(std::span<uint32_t> bitmap, uint8_t run = 1, uint32_t align_mask = 0);
void lm_cfa_free_idx(std::span<uint32_t> bitmap, uint32_t index, uint8_t run = 1);
