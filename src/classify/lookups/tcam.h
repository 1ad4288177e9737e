// Ternary entries, and their way into a TCAM through its select, mask and data registers.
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
    uint8_t mask_words, data_words; // the last data word stores the entry
    order mask_layout;              // downwards: the first register holds the highest word
    order mask_writes;
};

void write_entry(lm_device& device, engine side, const tcam_registers& tcam, uint32_t index, const ternary& entry);

generation generation_of(const lm_device& device); // of the lookups, to which zv2 is p3

}
