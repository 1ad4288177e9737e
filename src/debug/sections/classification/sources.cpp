// Prints the small tables about where packets come from and where they may go: the properties of the sources, the
// bridge between PCIe functions (VEB), and the source knockout. A source has a number, its svif.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;

constexpr uint32_t act_qtt_mem = 0x1002000, act_vslt = 0x1018000, actp4p5_vslt = 0x1060000;

bool masks_are_inverted() { return on_fpga() && !in_second_group(); }

std::string address_in(const entry& it, formats::field mac) {
    return fill("%04x-%04x-%04x", {it(group_of(mac, 0).bits), it(group_of(mac, 1).bits), it(group_of(mac, 2).bits)});
}

// Prints the source entries, and returns the numbers of those in use. If the tool doesn't know this chip's valid bit,
// all entries count as used.
dwords show_source_entries(const cfa_block& block, bool verbose) {
    const classify::sp_layout& layout = classify::sp_layouts[static_cast<size_t>(layout_generation())];
    const formats::field valid = has_layouts() ? layout.valid : formats::field{};

    print("[CFA SP TCAM]*%d @%08x\n", cfa_entries().sources, block.base);
    heading head(" id      v  <L2> SRC MAC\n=== ==== = ==============\n");
    dwords in_use;
    for (uint32_t index = 0; index < cfa_entries().sources; ++index) {
        const ternary it =
            tcam_entry(block.te ? CFA_TX_SRC_PROPERTIES_TCAM : CFA_RX_SRC_PROPERTIES_TCAM, index, masks_are_inverted());
        if (has_layouts() && !it.data(valid)) continue;

        in_use.push_back(index);
        if (!block.te) {
            head.print_row(
                fill("%3x val: %x %s\n    msk: %x %s\n", {index, it.data(valid), address_in(it.data, layout.mac),
                                                          it.mask(valid), address_in(it.mask, layout.mac)}));
        }
        if (verbose) it.print_raw(4);
    }
    return in_use;
}

void show_source_records(const cfa_block& block, const dwords& in_use, bool verbose) {
    constexpr line svif = {"%3x  %2x\n", {number, {0, 7}}}, with_port = {"%3x %x  %2x\n", {number, {8, 11}, {0, 7}}};

    const memory records =
        block.table(is_skarrow() ? lkupp4p5_sp_tcam_record_mem : lkup_sp_tcam_record_mem, cfa_entries().sources);
    print("\n[CFA SP TCAM Record Memory]*%d @%08x\n", records.entries, records.address);
    heading head(in_second_group() ? " id p svif\n=== = ====\n" : " id svif\n=== ====\n");
    for (const uint32_t index : in_use) {
        const entry it = records[index];
        if (!block.te && has_layouts()) head.print_row((in_second_group() ? with_port : svif).of(it));
        if (verbose) print("  %08x\n", it.words[0]);
    }
}

std::string bridge_columns(const entry& it) {
    constexpr classify::l2_layout at = classify::veb_layout;
    constexpr formats::field wide_valid = {78, 1};

    return fill("%x %s%x %03x,%03x %s",
                {it(in_tavik_group() ? wide_valid : at.valid), in_first_group() ? "" : format("%x ", it(at.parif)),
                 it(at.num_tag), it(at.ivid), it(at.ovid), address_in(it, at.mac)});
}

void show_bridge_entries(const cfa_block& block, int chosen, bool verbose) {
    const uint32_t entries = cfa_entries().bridge;
    print("[CFA VEB TCAM]*%d @%08x\n", entries, block.base);
    if (entries == 0) return print("\tNo defined entry\n");

    shell::print(in_first_group() ? " id      v #,i,ovlan    <L2> MAC   \n=== ==== = ========= ==============\n"
                                  : " id      v p #,i,ovlan    <L2> MAC   \n=== ==== = = ========= ==============\n");
    for (uint32_t index = 0; index < entries; ++index) {
        if (!is_asked(chosen, index)) continue;

        ternary it = tcam_entry(CFA_VEB_LOOKUP_TCAM, index, masks_are_inverted());
        it.mask.words.resize(3); // the entry has only three dwords
        if (it.blank() && chosen == every) continue;

        print("%3x val: %s\n    msk: %s\n", index, bridge_columns(it.data), bridge_columns(it.mask));
        if (verbose) it.print_raw(3);
    }
}

// Returns the names of the ports to which a bridge entry leads. Each port has a bit in the entry, and the bit after
// them stands for the loopback.
std::string destinations(const entry& remap) {
    const unsigned ports = is_skarrow() ? 4 : 2;
    std::string names = remap[ports] ? "LB" : "";
    for (unsigned port = ports; port-- > 0;)
        if (remap[port]) names += format("%sP%u", names.empty() ? "" : "|", port);
    return names;
}

void show_bridge_remaps(const cfa_block& block, int chosen, bool verbose) {
    const memory remaps = block.table(act_veb_rmp, cfa_entries().bridge);
    print("\n[CFA VEB remap]*%d @%08x   veb_enable=%d\n", remaps.entries, remaps.address, block[act_abcr][9]);
    heading head("          Dest|\n id E   Bitmap|\n=== = ========|\n");
    for (auto index = static_cast<uint32_t>(std::max(chosen, 0)); index < remaps.entries; ++index) {
        const entry it = remaps[index];
        if (it.blank() && !is_chosen(chosen, index)) continue;
        head.print_row(fill("%3x %x  %s\n%s", {index, it[in_first_group() ? 3 : 5], destinations(it),
                                               verbose ? raw_line("remap", it) : ""}));
    }
    if (!head.shown()) print("\tNo defined entry\n");
}

struct knockout_form {
    uint32_t address, entries, dwords_each;
    const char* head;
    line row;
};
// clang-format off
constexpr const char* with_parif = "  Id  parif  svif\n====  =====  ====\n";
constexpr knockout_form
    p3_knockout =  {act_qtt_mem,   340, 2, "  Id  svif\n====  ====\n", {" %3x   %2x\n", {number, {0, 31}}}},
    p4_knockout =  {act_vslt,     4096, 1, with_parif, {" %3x    %x     %2x\n", {number, {8, 11}, {0, 7}}}},
    p45_knockout = {actp4p5_vslt, 4096, 1, with_parif, {" %3x    %x     %2x\n", {number, {12, 15}, {0, 11}}}};
// clang-format on

}

void cdbg_show_cfa_sp_tcam(engine side, section_flags flags) {
    if (cfa_is_off()) return;
    if (in_tavik_group()) return print("Not Present in TAVIK\n");

    const cfa_block block(side);
    show_source_records(block, show_source_entries(block, flags.verbose), flags.verbose);
    print("\n");
}

void cdbg_show_cfa_veb_tcam(section_flags flags, int entry) {
    if (cfa_is_off()) return;

    const cfa_block block(engine::te);
    show_bridge_entries(block, entry, flags.verbose);
    show_bridge_remaps(block, entry, flags.verbose);
    print("\n");
}

void cdbg_show_cfa_src_knockout(engine, section_flags flags) {
    if (cfa_is_off()) return;
    if (in_tavik_group()) return print("Not Implemented in Tavik!!\n");

    const knockout_form& form = is_skarrow() ? p45_knockout : in_second_group() ? p4_knockout : p3_knockout;
    const memory sources = cfa_block(engine::re).table(form.address, form.entries, form.dwords_each);
    print("[CFA Source Knockout]*%d @%08x\n%s", sources.entries, sources.address, form.head);
    sources.walk([&](const entry& it) {
        if (it.words[0] == 0) return; // only the first dword belongs to the source's entry

        shell::print(form.row.of(it));
        if (flags.verbose) print("  %08x:%08x\n", it.address, it.words[0]);
    });
    print("\n");
}
