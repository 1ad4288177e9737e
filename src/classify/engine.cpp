#include "classify/engine.h"
#include <algorithm>

namespace {

constexpr uint32_t transmit_offset = 0x1000000;

uint32_t address_in(classify::engine side, uint32_t address) {
    return side == classify::tx ? address + transmit_offset : address;
}

uint32_t run_of(uint8_t length) { return static_cast<uint32_t>((uint64_t{1} << length) - 1); }

}

namespace classify {

uint32_t pci_function(const lm_device& device) { return device.pci_io.location().function & 7u; }

uint32_t read(lm_device& device, engine side, uint32_t address) { return lm_reg_rd(device, address_in(side, address)); }

void read(lm_device& device, engine side, uint32_t address, std::span<uint32_t> words) {
    for (uint32_t i = 0; i < words.size(); ++i) words[i] = read(device, side, address + 4 * i);
}

void write(lm_device& device, engine side, uint32_t address, uint32_t value) {
    chip::trace(device, trace_verbose, "wr 0x%04x 0x%08x\n", address_in(side, address), value);
    lm_reg_wr(device, address_in(side, address), value);
}

void write(lm_device& device, engine side, uint32_t address, std::span<const uint32_t> words) {
    for (uint32_t i = 0; i < words.size(); ++i) write(device, side, address + 4 * i, words[i]);
}

void change(lm_device& device, engine side, uint32_t address, uint32_t mask, uint32_t value) {
    write(device, side, address, (read(device, side, address) & ~mask) | (value & mask));
}

void flush(lm_device& device) { lm_reg_rd(device, 0); }

void write_packed(lm_device& device, engine side, const packed_table& table, uint32_t number, uint64_t value) {
    const uint32_t bit = number * table.bits, line_bits = table.line_bytes * 8u;
    const uint32_t address = table.base + bit / line_bits * table.line_bytes;
    std::array<uint32_t, 4> words{};
    const std::span line = std::span(words).first(table.line_bytes / 4);

    read(device, side, address, line);
    formats::set(line, {static_cast<uint16_t>(bit % line_bits), table.bits}, value);
    write(device, side, address, line);
}

std::optional<uint32_t> take_index(const lm_device& device, const table_use& table, uint32_t index) {
    if (index == any_index) {
        const size_t words = std::min<size_t>(table.bitmap.size(), table.entries / 32);
        const int32_t found = lm_cfa_alloc_idx(table.bitmap.first(words), table.run, table.align_mask);
        if (found < 0) return {};
        return static_cast<uint32_t>(found);
    }
    if (uint64_t{index} + table.run <= table.entries) return index;

    if (table.name)
        chip::trace(device, trace_warning, "%s: Entry idx (%d)over default number (%d)\n", table.name, index,
                    table.entries);
    return {};
}

}

int32_t lm_cfa_alloc_idx(std::span<uint32_t> bitmap, uint8_t run, uint32_t align_mask) {
    for (uint32_t word = 0; word < bitmap.size(); ++word) {
        for (uint32_t bit = 0; bit + run <= 32 && bitmap[word] != ~0u; ++bit) {
            const uint32_t index = 32 * word + bit, wanted = run_of(run) << bit;
            if ((bitmap[word] & wanted) != 0 || (index & align_mask) != 0) continue;

            bitmap[word] |= wanted;
            return static_cast<int32_t>(index);
        }
    }
    return -1;
}

void lm_cfa_free_idx(std::span<uint32_t> bitmap, uint32_t index, uint8_t run) {
    if (index / 32 < bitmap.size()) bitmap[index / 32] &= ~(run_of(run) << index % 32);
}
