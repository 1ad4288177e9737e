// Helpers for the sections on the classification engines: the addresses of an engine's tables, and the entries of its
// TCAMs. A TCAM is a memory that is searched by content, and its entries can leave bits out of the comparison.
#pragma once
#include "classify/addresses.h"
#include "classify/lookups/key_layouts.h"
#include "debug/sections/tables.h"

namespace debug {

struct cfa_block {
    explicit cfa_block(engine side);

    // Registers and memories are named by their address in the receive engine, as in classify/addresses.h, even if this
    // is the transmit engine. `at` converts this address to the one at which this engine's register is read.
    uint32_t at(uint32_t address) const;
    memory table(uint32_t address, uint32_t entries, uint32_t dwords_each = 1) const {
        return {from, at(address), entries, dwords_each};
    }
    reg operator[](uint32_t address) const { return {fetch(from, at(address))}; }

    bool te;
    view from;
    uint32_t base;
    uint32_t memories; // where the large memories begin, in the Tavik group only
};

// clang-format off
inline constexpr const char* tunnel_types[] = {
    "VXLAN", "Geneve", "NVGRE", "GRE", "IPv4", "IPv6", "PPPoE", "MPLS", "User1", "User2",
    "Res10", "Res11", "Res12", "Res13", "Res14", "None",
};
// clang-format on

inline constexpr const char* em_records_head =
    "      | Act|     |    |\n      | Rec|  EM | EM |\n id  S| Ptr| Prof| Key|\n=== ==|====|=====|====|\n";

// Returns true, after a message, if the chip runs on auxiliary power only: the classification engines are off then.
bool cfa_is_off();
void print_part_title(const std::string& title);

// There are three kinds of classification engines: those of the Tavik group, those of the second group (Nimbra B and
// Skarrow), and those of all other chips, the first group.
inline bool in_first_group() { return !in_second_group() && !in_tavik_group(); }
// Whether the tool knows how this chip lays out its keys and its source entries.
inline bool has_layouts() { return is_nimbra() || is_skarrow(); }
inline bool on_fpga() { return cur_emul_platform == chip::stand_in::fpga; }
classify::engine_generation layout_generation(); // only for the first two groups
uint32_t action_memory(const cfa_block& block);
inline const chip::cfa_sizes& cfa_entries() { return chip::cfa_sizes_of(cur_chip_cfg_id); }

// Returns the column for one of the three 16-bit parts of a MAC address. NTH is 0, 1 or 2. Part 0 has the highest bits.
constexpr column group_of(formats::field address, uint16_t nth) {
    return formats::field{static_cast<uint16_t>(address.low + address.width - 16 * (nth + 1)), 16};
}

// An entry of a TCAM. A key matches the entry if it is equal to DATA in all bits that are 1 in MASK. The chip stores
// the mask without the bits that are 1 in the data, so the constructor adds these bits to MASK.
struct ternary {
    ternary(entry ones, entry stored_mask, bool inverted = false);

    bool blank() const { return mask.blank(); }
    void print_raw(size_t dwords_each) const;

    entry data, mask;
};

entry tcam_row(indirect_access_type type, uint32_t row);
// Reads an entry that takes two rows of the TCAM: its data, and then its mask.
ternary tcam_entry(indirect_access_type type, uint32_t index, bool inverted = false);

// A classification engine has default action records, one for each of its partitions. They are used if a lookup finds
// nothing, or fails. These two functions return the heading and a cell of the table that shows the default records.
std::string partitions_head(const char* kind, uint32_t partitions);
std::string partition_cell(const entry& pointer, const char* raw_name, bool verbose);

enum class hits { kept, cleared };

// Parts of the listing of a classification engine. CHOSEN is the number of an entry, or `every`. At present, all
// callers pass `every`.
void show_profile_tcam(const cfa_block& block, int chosen, bool verbose);
void show_wide_profile_tcam(const cfa_block& block, int chosen);
void show_l2_contexts(const cfa_block& block, int chosen, bool verbose);

}

// Print the tables of the Tavik group. These chips have other layouts than those of the other two groups.
void cdbg_show_cfa_action_records(const debug::cfa_block& block, debug::hits treatment);
void cdbg_show_cfa_em_records(const debug::cfa_block& block, debug::section_flags flags);
