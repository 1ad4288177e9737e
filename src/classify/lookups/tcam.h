// Writes entries into the engine's TCAMs. A TCAM (ternary memory) compares a key with all its entries at the same time.
// Of each entry, it compares only the bits that the entry's mask selects.
#pragma once
#include "classify/engine.h"
#include "classify/lookups/key_layouts.h"

namespace classify {

using tcam_words = std::array<uint32_t, 6>;

struct ternary {
    tcam_words data{}, mask{};

    void match(formats::field where, uint64_t value) {
        formats::set(data, where, value);
        formats::set(mask, where, ~uint64_t{0});
    }
};

enum order : uint8_t { upwards, downwards };

struct tcam_registers {
    uint32_t select, mask, data;
    uint8_t mask_words, data_words; // writing the last data register stores the entry
    order mask_layout;              // downwards: the first mask register holds the highest word
    // The order in which the mask registers are written.
    order mask_writes;
};

void write_entry(lm_device& device, engine side, const tcam_registers& tcam, uint32_t index, const ternary& entry);

engine_generation generation_of(const lm_device& device); // never returns zv2: for the lookups, a zv2 chip is like a p3

}
