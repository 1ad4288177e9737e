// Prints the profiler's first step: a TCAM that gives a packet its L2 context, and the table that says where the
// packets of each context go.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;
using classify::l2_layout;

constexpr uint32_t wide_mask = 0x121120, wide_remap = 0x144000;

constexpr const char* on_invalid[] = {"spif", "drop", "ignore", "unknown"};

// clang-format off
// Describes how an entry of the TCAM is printed. An entry takes two lines with the same columns, one for its data and
// one for its mask. In the line for the data, the name of the tunnel type follows its number.
struct context_form {
    const char* head;
    line up_to_tunnel;
    formats::field valid, tunnel_type;
    size_t dwords_each;
};

consteval context_form second_form(const char* columns, const l2_layout& at) {
    return {" id      v key #,i,ovlan   <L2> MAC     sparif svif|#,i,ovlan  <tunnel> MAC  tunHdrType\n"
            "=== ==== = === ========= ============== ====== ====|========= ============== ==========\n",
            {columns, {at.valid, at.key_type, at.num_tag, at.ivid, at.ovid,
                       group_of(at.mac, 0), group_of(at.mac, 1), group_of(at.mac, 2), at.parif, at.svif,
                       at.t_num_tag, at.t_ivid, at.t_ovid,
                       group_of(at.t_mac, 0), group_of(at.t_mac, 1), group_of(at.t_mac, 2), at.tunnel_type}},
            at.valid, at.tunnel_type, 6};
}

constexpr const l2_layout& layout(classify::engine_generation chip) {
    return classify::l2_context_layouts[static_cast<size_t>(chip)];
}
constexpr l2_layout p3 = layout(classify::engine_generation::p3);

constexpr context_form p3_form = {
    " id      #,i,ovlan   <L2> MAC    svif|#,i,ovlan  <tunnel> MAC  tunHdrType\n"
    "=== ==== ========= ============== ===|========= ============== ==========\n",
    {"%x %03x,%03x %04x-%04x-%04x  %02x|%x %03x,%03x %04x-%04x-%04x %x",
     {p3.num_tag, p3.ivid, p3.ovid, group_of(p3.mac, 0), group_of(p3.mac, 1), group_of(p3.mac, 2), p3.svif,
      p3.t_num_tag, p3.t_ivid, p3.t_ovid, group_of(p3.t_mac, 0), group_of(p3.t_mac, 1), group_of(p3.t_mac, 2),
      p3.tunnel_type}},
    {}, p3.tunnel_type, 5,
};
constexpr context_form p4_form = second_form(
    "%x  %x  %x %03x,%03x %04x-%04x-%04x    %x    %02x |%x %03x,%03x %04x-%04x-%04x %x", layout(classify::engine_generation::p4));
constexpr context_form p45_form = second_form(
    "%x  %x  %x %03x,%03x %04x-%04x-%04x    %x    %03x |%x %03x,%03x %04x-%04x-%04x %x", layout(classify::engine_generation::p45));

constexpr context_form wide_form = {
    " id v mcnt rcyc lb sp pf svif meta r l thdrtype t_id         mac0         mac1 vp v2 ovid otid ivid itid etype \n"
    "=== = ==== ==== == == == ==== ==== = = ======== ==== ============ ============ == == ==== ==== ==== ==== ===== \n",
    {"%x %x    %x    %x  %x  %02x  %03x %04x %x %x %x",
     {212, {210, 211}, {208, 209}, 207, {205, 206}, {201, 204}, {190, 200}, {174, 189}, 173, 172, {168, 171}}},
    {212, 1}, {168, 4}, 6,
};
constexpr line wide_behind_tunnel = {
    "%x    %04x%04x%04x %04x%04x%04x %x  %x  %03x  %04x %03x  %04x %04x",
    {{144, 167}, {128, 143}, {112, 127}, {96, 111}, {80, 95}, {64, 79}, {48, 63}, 47, 46, {34, 45}, {31, 33}, {19, 30},
     {16, 18}, {0, 15}}};

constexpr const char* remap_head =
    "    Bypass|  SP  |  BD  |Default/Allowed|     |Bypass|prof_vnic            /\n"
    "      SP  |Record|Action|     VLAN      |     |Lookup|act_rec_ptr          /\n"
    " id Lookup|  Ptr |Enable| TPID    PRI   |PARIF|Enable|prof_func,l2_context /\n"
    "=== ======|======|======|===============|=====|======|======================\n";
constexpr line remap_columns = {"%x     %04x    %x     %02x/%02x   %02x/%02x    %x     %x    ",
                                {59, {43, 58}, 42, {39, 41}, {33, 38}, {30, 32}, {22, 29}, {18, 21}, 17}};
constexpr line wide_remap_row = {"%3x  %x %03x %x   %04x %x  %02x\n",
                                 {number, {39, 42}, {29, 38}, {26, 28}, {10, 25}, {7, 9}, {0, 5}}};
// clang-format on
constexpr unsigned bypass_lookup = 17;

const context_form& form_of_chip() {
    return in_tavik_group() ? wide_form : is_skarrow() ? p45_form : in_second_group() ? p4_form : p3_form;
}

void show_older_settings(reg cfg0, reg cfg1) {
    print("  prof_cfg0[%08x]@8c|pri_anti_spoof_en:%x tpdi_anti_spoof_en:%x\n    l2_invld:%s bdw2tags_invld:%s\n", cfg0,
          cfg0.all & 2, cfg0.all & 4, on_invalid[cfg0[3]], on_invalid[cfg0(4, 5)]);
    print("    vtag_pri_invld:%s vtag_tpid_invld:%s\n", on_invalid[cfg0(6, 7)], on_invalid[cfg0(8, 9)]);
    print("    sel[mac0-%s:%s mac1-%s:%s]\n", cfg0.when(10, "dst", "src"), cfg0.when(11, "tunnel", "inner"),
          cfg0.when(12, "dst", "src"), cfg0.when(13, "tunnel", "inner"));
    print("  prof_cfg1[%08x]@90|bd_meta_en:%x\n\n", cfg1, cfg1(0, 3));
}

void show_settings(reg cfg0, reg cfg1) {
    const auto address = [cfg1](unsigned bit) {
        return cfg1.flags({{bit, "dst:", "src:"}, {bit + 1, "tunnel:", "inner:"}, {bit + 2, "outermost", "normal"}});
    };
    print("  prof_cfg0[%08x]@8c|l2_invld:%s bdw2tags_invld:%s\n", cfg0, on_invalid[cfg0[3]], on_invalid[cfg0(4, 5)]);
    print("  prof_cfg1[%08x]@90|mode:%s pass_cnt:%d\n", cfg1, cfg1.when(30, "lowest", "first"), cfg1(28, 29) + 1);
    for (unsigned pass = 0; pass < 4; ++pass)
        print("    sel%d[mac0-%s mac1-%s]\n", pass, address(4 + 6 * pass), address(7 + 6 * pass));
    print("    bd_meta_en:%x\n\n", cfg1(0, 3));
}

ternary read_context(const cfa_block& block, uint32_t index) {
    const indirect_access_type type = block.te ? CFA_TX_L2_TCAM : CFA_RX_L2_TCAM;
    if (!in_tavik_group()) return tcam_entry(type, index, on_fpga() && in_first_group());
    return {tcam_row(type, index), read_entry(view::host, block.memories + wide_mask, 8)};
}

bool is_valid(const entry& data) { return in_first_group() ? data(p3.svif) != 0xFF : data(form_of_chip().valid); }

std::string context_rows(uint32_t index, const ternary& it) {
    const context_form& form = form_of_chip();
    const std::string data = form.up_to_tunnel.of(it.data), mask = form.up_to_tunnel.of(it.mask);
    const std::string tunnel = it.mask(form.tunnel_type) ? tunnel_types[it.data(form.tunnel_type)] : "";
    if (!in_tavik_group())
        return fill("%3x val: %s%s%s\n    msk: %s\n", {index, data, tunnel.empty() ? "" : ":", tunnel, mask});
    return fill("%3x %s:%5s  %s\n    %s:       %s\n",
                {index, data, tunnel, wide_behind_tunnel.of(it.data), mask, wide_behind_tunnel.of(it.mask)});
}

// Prints the TCAM that finds the L2 contexts. Returns the numbers of the entries that are in use, or only CHOSEN if it
// is the number of an entry.
dwords show_tcam(const cfa_block& block, int chosen, bool verbose) {
    const uint32_t entries = cfa_entries().l2_contexts;
    print("[CFA L2 context TCAM]*%d @%08x\n", entries, block.base);
    const registers settings(block.from, block.at(prof_cfg0), 2);
    (in_first_group() ? show_older_settings : show_settings)(settings[0], settings[4]);

    heading head(form_of_chip().head);
    dwords in_use;
    for (uint32_t index = 0; index < entries; ++index) {
        if (!is_asked(chosen, index)) continue;

        const ternary it = read_context(block, index);
        if (!is_valid(it.data) && chosen == every) continue;

        in_use.push_back(index);
        if (it.blank()) continue;

        head.print_row(context_rows(index, it));
        if (verbose) it.print_raw(form_of_chip().dwords_each);
    }
    if (!head.shown()) print("\tNo defined entry\n");
    return in_use;
}

// Returns where a context's packets go: directly to a VNIC (a virtual network interface), to an action record, or on to
// the profile lookup.
std::string destination(const entry& it, bool to_vnic, const char* vnic_form, const char* record_form) {
    if (to_vnic) return fill(vnic_form, {it(0, 9)});
    return it[bypass_lookup] ? fill(record_form, {it(0, 15)}) : fill("%02x,%03x\n", {it(10, 16), it(0, 9)});
}

std::string remap_row(const entry& it, bool to_vnic) {
    if (in_tavik_group()) return wide_remap_row.of(it);
    return fill("%3x   %s%s", {it.number, remap_columns.of(it), destination(it, to_vnic, "  %3x\n", " %4x\n")});
}

void show_remaps(const cfa_block& block, const dwords& in_use, bool to_vnic, int chosen, bool verbose) {
    const memory remaps = {block.from, in_tavik_group() ? block.memories + wide_remap : block.at(prof_ctxt_remap_mem),
                           cfa_entries().l2_contexts, 2};
    print("\n[CFA L2 context remap]*%d @%08x   actionBypassMode=%d\n", remaps.entries, remaps.address, to_vnic);
    heading head(in_tavik_group() ? " id pf  l2 cop dcd  me pf\n=== == === === ==== == ==\n" : remap_head);
    for (const uint32_t index : in_use) {
        if (const entry it = remaps[index]; !it.blank() || chosen != every)
            head.print_row(remap_row(it, to_vnic) + (verbose ? raw_line("remap", it) : ""));
    }
    shell::print(head.shown() ? "\n" : "\tNo defined entry\n\n");
}

void show_interface_defaults(const cfa_block& block, bool to_vnic, bool verbose) {
    constexpr const char* destinations[2][2] = {{"prof_func,l2_context", "act_rec_ptr"}, {"", "prof_vnic"}};

    const memory defaults = block.table(prof_spif_ctxt_mem, cfa_entries().interfaces, 2);
    print("\n[CFA default SPIF context]*%d @%08x\n", defaults.entries, defaults.address);
    for (uint32_t spif = 0; spif < defaults.entries; ++spif) {
        const entry it = defaults[spif];
        if (spif == 0) {
            print("      Bypass|  SP  |  BD  |Default/Allowed|     |Bypass|\n"
                  "        SP  |Record|Action|     VLAN      |     |Lookup|\n"
                  " SPIF Lookup|  Ptr |Enable| TPID    PRI   |PARIF|Enable|%s\n"
                  "===== ======|======|======|===============|=====|======|============\n",
                  destinations[to_vnic][it[bypass_lookup]]);
        }
        print("  %x     %s%s", spif, remap_columns.of(it), destination(it, to_vnic, "%3x\n", "%4x\n"));
        if (verbose) shell::print(raw_line("prof_spif_ctxt_mem", it));
    }
}

}

void debug::show_l2_contexts(const cfa_block& block, int chosen, bool verbose) {
    const dwords in_use = show_tcam(block, chosen, verbose);
    const bool to_vnic = block[act_abcr][0];
    show_remaps(block, in_use, to_vnic, chosen, verbose);
    if (!in_tavik_group() && chosen == every) show_interface_defaults(block, to_vnic, verbose);
}
