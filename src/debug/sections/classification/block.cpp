#include "debug/sections/classification/block.h"
#include "debug/text.h"

namespace debug {

namespace {

// The addresses are those of the receive engine. The transmit engine has the same tables, TO_TE bytes higher.
constexpr uint32_t re_cfa_of_host = 0x01000000, re_cfa_of_rodod = 0xB2000000, re_memories = 0xBA000000;
constexpr uint32_t to_te = 0x01000000;

constexpr uint32_t wide_action_sram = 0x200000;

}

cfa_block::cfa_block(engine side)
    : te(side == engine::te), from(in_tavik_group() ? view::host : view::rodod),
      base((in_tavik_group() ? re_cfa_of_host : re_cfa_of_rodod) + (te ? to_te : 0)),
      memories(re_memories + (te ? to_te : 0)) {
    if (side == engine::rxp) give_up("Unknown Block\n");
}

uint32_t cfa_block::at(uint32_t address) const { return base + (address - re_cfa_of_host); }

bool cfa_is_off() {
    if (cdbg_in_vaux) print("CFA not active in Vaux!!\n");
    return cdbg_in_vaux;
}

void print_part_title(const std::string& title) {
    print("\n");
    cdbg_print_title("-", title.c_str());
}

classify::engine_generation layout_generation() {
    using enum classify::engine_generation;
    return is_skarrow() ? p45 : in_second_group() ? p4 : p3;
}

uint32_t action_memory(const cfa_block& block) {
    if (in_tavik_group()) return block.memories + wide_action_sram;
    return block.at(in_second_group() ? actp4_action_sram0 : action_sram_a0);
}

ternary::ternary(entry ones, entry stored_mask, bool inverted) : data(std::move(ones)), mask(std::move(stored_mask)) {
    mask.words.resize(data.words.size());
    for (size_t i = 0; i < data.words.size(); ++i)
        mask.words[i] = data.words[i] | (inverted ? ~mask.words[i] : mask.words[i]);
}

void ternary::print_raw(size_t dwords_each) const {
    print(" data: %s\n mask: %s\n", data.dotted(dwords_each), mask.dotted(dwords_each));
}

entry tcam_row(indirect_access_type type, uint32_t row) { return {fetch_entries(type, row)}; }

ternary tcam_entry(indirect_access_type type, uint32_t index, bool inverted) {
    return {tcam_row(type, 2 * index), tcam_row(type, 2 * index + 1), inverted};
}

std::string partitions_head(const char* kind, uint32_t partitions) {
    std::string names, rules;
    for (uint32_t partition = 0; partition < partitions; ++partition) {
        names += format("Par%X|", partition);
        rules += "====|";
    }
    return format("%*sPartition %s Act Rec Ptr\n%s\n%s\n", partitions > 4 ? 25 : 0, "", kind, names.c_str(),
                  rules.c_str());
}

std::string partition_cell(const entry& pointer, const char* raw_name, bool verbose) {
    return format("%4x ", pointer(0, 15)) + (verbose ? raw_line(raw_name, pointer) : "");
}

}
