// Prints the lookup stage: the exact-match (EM) records, and the wildcard entries of a TCAM. Both contain keys. A key
// belongs to a profile, and the profile determines the key's type and layout.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;
using classify::key_field;
using classify::key_part;
using enum key_field;
namespace remap = classify::profile_remap;

constexpr formats::field em_profile{101, 8}; // on the first group's chips, only the lower six bits are the profile

constexpr const char* states[] = {"Lo", "M1", "M2", "Hi"};

// clang-format off
constexpr table em_pointers = {
    "\n[CFA EM Record Ptr]*%d @%08x\n",
    "        EM |   EM |   EM |   EM |\n"
    "        Rec|   Rec|   Rec|   Rec|\n"
    " id  v Ptr0|v Ptr1|v Ptr2|v Ptr3|\n"
    "=== =======|======|======|======|\n",
    {"%4x  %x %4x %x %4x %x %4x %x %4x\n", {number, 14, {0, 13}, 30, {16, 29}, 46, {32, 45}, 62, {48, 61}}},
    "em rec ptr",
};
constexpr table wildcard_records = {
    "\n[CFA Lookup TCAM Record Table]*%d @%08x\n",
    "      | Act|\n      | Rec|\n id  S| Ptr|\n=== ==|====|\n",
    {"%3x %s  %3x\n", {number, {classify::wildcard_record::priority, states}, classify::wildcard_record::action}},
    "tcam rec",
};

// Describes how an exact-match record is printed: the table's heading, and the start of the record's line. The record's
// key follows in the same line.
struct em_form {
    const char* head;
    line start;
    size_t margin; // the indentation of the key's other lines
};
constexpr column em_state(classify::em_record::priority, states), em_action = classify::em_record::action;
constexpr em_form first_em_form = {
    "      | Act|  IP |     |    |\n      | Rec| Addr|  EM |  EM|\n id  S| Ptr| Info| Prof| Key|\n"
    "=== ==|====|=====|=====|====|\n",
    {"%3x %s %4x     %x    %x    ", {number, em_state, em_action, {107, 108}, {101, 106}}}, 29};
constexpr em_form second_em_form = {em_records_head, {"%3x %s %4x    %2x  ", {number, em_state, em_action, em_profile}}, 22};

// Describes how a key of an exact-match record is printed. Each type of key has its own format, TEXT, with the
// conversions for the key's fields in their order. An address takes several conversions. A tab in TEXT is replaced by
// the indentation of the line.
struct em_key {
    uint32_t type, rows;
    const char* text;
};
constexpr em_key em_keys[] = {
    {0,  1, " svif-%x dst-%02x:%02x:%02x:%02x:%02x:%02x iv-%x etype-%x cos-%x\n"},
    {1,  2, " svif-%2x dst-%02x%02x:%02x%02x:%02x%02x src-%02x%02x:%02x%02x:%02x%02x\n"
            "\t ov-%x iv-%x etype-%x dip-%x.%x.%x.%x proto:%x cos:%x\n"},
    {3,  2, " ctx-%x smac-%02x:%02x:%02x:%02x:%02x:%02x sip-%02x.%02x.%02x.%02x\n"
            "\t dip-%02x.%02x.%02x.%02x prot-%x sport-%x dport-%x cos-%x\n"},
    {4,  2, " ctx-%x dmac-%02x:%02x:%02x:%02x:%02x:%02x sip-%02x.%02x.%02x.%02x\n"
            "\t dip-%02x.%02x.%02x.%02x prot-%x sport-%x dport-%x cos-%x\n"},
    {7,  4, " ctx-%x dmac-%02x:%02x:%02x:%02x:%02x:%02x smac-%02x:%02x:%02x:%02x:%02x:%02x\n"
            "\t sip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x\n"
            "\t dip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x\n"
            "\t prot-%x sport-%x dport-%x cos-%x\n"},
    {8,  1, " ctx-%x tt-%s tfl-%x tid-%x dst-%02x:%02x:%02x:%02x:%02x:%02x iv-%x\n"},
    {12, 1, " ctx-%x dst-%02x:%02x:%02x:%02x:%02x:%02x iv-%x etype-%x cos-%x\n"},
    {20, 2, " ctx-%x tid-%x t_smac-%02x:%02x:%02x:%02x:%02x:%02x t_sip-%02x.%02x.%02x.%02x\n"
            "\t t_dip-%02x.%02x.%02x.%02x t_prot-%x t_sport-%x t_dport-%x cos-%x\n"},
    {21, 2, " ctx-%x tid-%x smac-%02x:%02x:%02x:%02x:%02x:%02x sip-%02x.%02x.%02x.%02x\n"
            "\t dip-%02x.%02x.%02x.%02x prot-%x sport-%x dport-%x cos-%x\n"},
    {25, 4, " ctx-%x tid-%x smac-%02x:%02x:%02x:%02x:%02x:%02x\n"
            " sip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x\n"
            "\t dip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x\n"
            "\t prot-%x sport-%x dport-%x cos-%x\n"},
};

// Some fields of a wildcard key, which take two printed lines: one with the fields' data, and below it one with their
// mask. DATA and MASK are the formats of these two lines.
struct wildcard_line {
    const char *data, *mask;
    std::vector<key_field> fields;
};
constexpr const char* of_nine_bytes = "      %03x    %x     %06x     %02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x";
constexpr const char* of_one_port = "      %03x    %x     %02x:%02x:%02x:%02x      %02x       %04x";

std::vector<wildcard_line> wildcard_lines(uint32_t type) {
    const wildcard_line ports = {"prot-%02x sport-%04x dport-%04x", "      %02x       %04x       %04x", {l3_proto, l4_src, l4_dst}};
    switch (type) {
    case 0: return {{"ctx-%03x tt-%x tid-%06x sip-%02x.%02x.%02x.%02x",
                     "      %03x    %x     %06x     %02x.%02x.%02x.%02x", {l2_ctxt, tunl_type, tunl_id, l3_src}},
                    {"dip-%02x.%02x.%02x.%02x prot-%02x sport-%04x dport-%04x",
                     "     %02x.%02x.%02x.%02x      %02x       %04x       %04x", {l3_dst, l3_proto, l4_src, l4_dst}}};
    case 1: return {{"ctx-%03x tt-%x tid-%06x sip-%02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x", of_nine_bytes,
                     {l2_ctxt, tunl_type, tunl_id, l3_ip6src}}, ports};
    case 2: return {{"ctx-%03x tt-%x tid-%06x dip-%02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x:%02x", of_nine_bytes,
                     {l2_ctxt, tunl_type, tunl_id, l3_ip6dst}}, ports};
    case 3: return {{"ctx-%03x tt-%x sip-%02x:%02x:%02x:%02x prot-%02x dport-%04x", of_one_port,
                     {l2_ctxt, tunl_type, l3_src, l3_proto, l4_dst}}};
    case 4: return {{"ctx-%03x tt-%x dip-%02x:%02x:%02x:%02x prot-%02x dport-%04x", of_one_port,
                     {l2_ctxt, tunl_type, l3_dst, l3_proto, l4_dst}}};
    case 5: return {{"ctx-%03x tt-%x sip-%02x:%02x:%02x:%02x prot-%02x sport-%04x", of_one_port,
                     {l2_ctxt, tunl_type, l3_src, l3_proto, l4_src}}};
    case 6: return {{"ctx-%03x tt-%x dip-%02x:%02x:%02x:%02x prot-%02x sport-%04x", of_one_port,
                     {l2_ctxt, tunl_type, l3_dst, l3_proto, l4_src}}};
    case 7: return {{"ctx-%03x tt-%x sip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x",
                     "      %03x    %x     %04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x", {l2_ctxt, tunl_type, l3_ip6src}},
                    {" dip-%04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x",
                     "      %04x:%04x:%04x:%04x:%04x:%04x:%04x:%04x", {l3_ip6dst}},
                    {" prot-%02x sport-%04x dport-%04x", "       %02x       %04x       %04x", ports.fields}};
    default: return {};
    }
}
// clang-format on

using key_type = std::optional<uint32_t>; // nothing if no profile names a key type

// Adds one field of a key to VALUES. The key ends below bit END, and its fields are counted from there downwards.
// Addresses are added byte by byte, and complete IPv6 addresses in groups of 16 bits.
void add_part(std::vector<value>& values, const entry& key, unsigned end, const key_part& part) {
    const bool address = classify::key_fields[static_cast<size_t>(part.name)].form >= classify::key_form::mac;
    const unsigned width = !address ? part.width : part.width == 128 ? 16 : 8;
    for (unsigned top = end - part.start; top > end - part.start - part.width; top -= width)
        values.emplace_back(key(top - width, top - 1));
}

// Finds out which type of key a profile uses, for exact-match and for wildcard lookups.
class profiles {
public:
    explicit profiles(const cfa_block& block) : cfa(block) {}

    key_type of_exact_match(uint32_t profile) {
        if (!in_second_group()) return cfa[prof_em_key_cfg_mem_a0 + 4 * (profile & 0x3F)](10, 14);
        return find(remap::em_on, remap::em_profile, profile, remap::em_key);
    }
    key_type of_wildcard(uint32_t profile) {
        return find(remap::wildcard_on, remap::wildcard_profile, profile, remap::wildcard_key);
    }

private:
    key_type find(formats::field on, formats::field profile, uint32_t wanted, formats::field key) {
        if (!remaps) {
            remaps.emplace();
            cfa.table(prof_profile_tcam_remap_mem, cfa_entries().profiles, 2).each([&](const entry& it) {
                remaps->push_back(it);
            });
        }
        for (const entry& it : *remaps)
            if (it(on) && it(profile) == wanted) return it(key);
        return {};
    }

    const cfa_block& cfa;
    std::optional<std::vector<entry>> remaps; // read only when the first key needs them
};

// Returns the printed text for the key of an exact-match record. RECORD contains all rows of the record, and the first
// row has the highest bits.
std::string em_key_text(const em_key& form, const entry& record, size_t margin) {
    const unsigned end = 128 * (form.rows - 1) + classify::em_record::priority.low;
    const classify::key_layout layout = classify::em_key_layout(form.type, layout_generation());

    std::vector<value> values;
    for (const key_part& part : layout.parts) {
        add_part(values, record, end, part);
        if (part.name == tunl_type) values.back() = tunnel_types[std::get<uint64_t>(values.back())];
    }
    std::string text = fill((layout.parts[0].name == parif ? "  parif-%x" : " ") + std::string(form.text), values);
    for (size_t tab; (tab = text.find('\t')) != text.npos;) text.replace(tab, 1, margin, ' ');
    return text;
}

// Prints an exact-match record. Returns how many rows the record takes.
uint32_t show_em_record(const memory& rows, const entry& first, key_type type, heading& head, bool verbose) {
    const em_form& form = in_second_group() ? second_em_form : first_em_form;
    const em_key* const key = std::ranges::find(em_keys, type, &em_key::type);
    const bool known = key != std::end(em_keys);
    head.print_row(form.start.of(first) + (type ? format("%2x", *type) : "--"));

    entry whole = first, last = first;
    for (uint32_t row = 1; known && row < key->rows; ++row) {
        last = rows[first.number + row];
        whole.words.insert(whole.words.begin(), last.words.begin(), last.words.end());
    }
    print("%s\n", known ? em_key_text(*key, whole, form.margin) : "");
    const bool dumped_whole = type == 1u || type == 3u || type == 4u;
    if (verbose) shell::print(raw_line("em rec", dumped_whole ? whole : last));
    return last.number - first.number + 1;
}

void show_em_records(const cfa_block& block, profiles& keys, bool verbose) {
    const memory rows = block.table(lkup_em_record_mem, cfa_entries().em_rows, 4);
    print("\n[CFA EM Record]*%d @%08x\n", rows.entries, rows.address);
    heading head((in_second_group() ? second_em_form : first_em_form).head);
    for (uint32_t row = 0; row < rows.entries; ++row) {
        const entry first = rows[row];
        if (first.dead()) return;
        if (first.blank()) continue;

        if (has_layouts()) {
            row += show_em_record(rows, first, keys.of_exact_match(first(em_profile)), head, verbose) - 1;
        } else if (verbose) {
            shell::print(raw_line("em rec", first));
        }
    }
}

constexpr uint16_t slice_bits = 80;

struct wildcard_entry {
    std::vector<ternary> slices; // the lowest slice comes first
    uint32_t profile = 0;
    key_type type{};
    bool in_use = false, has_width = true;
};

ternary read_slice(const cfa_block& block, uint32_t data_row, uint32_t mask_row) {
    const indirect_access_type type = block.te ? CFA_TX_LOOKUP_TCAM : CFA_RX_LOOKUP_TCAM;
    return {tcam_row(type, data_row), tcam_row(type, mask_row), on_fpga()};
}

wildcard_entry read_double_entry(const cfa_block& block, uint32_t index) {
    const uint32_t row = 4 * index;
    wildcard_entry it = {{read_slice(block, row, row + 2), read_slice(block, row + 1, row + 3)}};
    const entry& high = it.slices[1].data;
    it.profile = high(72, 77);
    it.in_use = high[80] && it.profile != 0x3F;
    if (it.in_use) it.type = block[prof_tcam_key_cfg_mem_a0 + 4 * high(74, 79)](0, 3);
    return it;
}

// Reads an entry that consists of slices. In the TCAM, the data of four slices is followed by the masks of the same
// four slices.
wildcard_entry read_sliced_entry(const cfa_block& block, profiles& keys, uint32_t index) {
    constexpr uint32_t slices_by_width[] = {1, 1, 2, 4};
    const auto slice = [&](uint32_t s) { return read_slice(block, s % 4 + s / 4 * 8, s % 4 + s / 4 * 8 + 4); };

    wildcard_entry it = {{slice(index)}};
    if (it.slices[0].data.blank()) return it;

    const uint32_t width = it.slices[0].data(80, 81);
    for (uint32_t i = 1; i < slices_by_width[width]; ++i) it.slices.push_back(slice(index + i));
    it.has_width = width != 1;
    it.profile = it.slices.back().data(72, 79);
    it.in_use = it.profile != 0xFF;
    if (it.in_use) it.type = keys.of_wildcard(it.profile);
    return it;
}

entry joined(const std::vector<ternary>& slices, entry ternary::*half) {
    entry key = {dwords(4 * slice_bits / 32)};
    for (uint16_t low = 0; const ternary& slice : slices) {
        formats::set(key.words, {low, 64}, formats::get((slice.*half).words, {0, 64}));
        formats::set(key.words, {static_cast<uint16_t>(low + 64), 16}, (slice.*half)(64, 79));
        low += slice_bits;
    }
    return key;
}

std::string wildcard_key_text(const wildcard_entry& it) {
    const classify::key_layout layout = classify::wildcard_key_layout(*it.type);
    const unsigned end = (layout.bits + slice_bits - 1u) / slice_bits * slice_bits;
    const auto values_of = [&](const wildcard_line& shown, entry ternary::*half) {
        std::vector<value> values;
        for (const key_field name : shown.fields)
            add_part(values, joined(it.slices, half), end, *std::ranges::find(layout.parts, name, &key_part::name));
        return values;
    };

    std::string text;
    for (const wildcard_line& shown : wildcard_lines(*it.type)) {
        text += fill("        %s\n           mask:%s\n", {fill(shown.data, values_of(shown, &ternary::data)),
                                                          fill(shown.mask, values_of(shown, &ternary::mask))});
    }
    return text;
}

std::string raw_slices(const wildcard_entry& it, entry ternary::*half) {
    std::string text;
    for (const ternary& slice : it.slices) text.insert(0, (slice.*half).dotted(3) + (text.empty() ? "" : "."));
    return text;
}

void show_wildcard_entries(const cfa_block& block, profiles& keys, bool verbose) {
    const uint32_t entries = cfa_entries().wildcards;
    print("\n[CFA Lookup TCAM]*%d @%08x\n", entries, block.base);
    if (!has_layouts()) return;

    heading head("    |     |\n    | Prof|\n id |   ID|\n=== |=====|\n");
    for (uint32_t index = 0; index < entries;) {
        const wildcard_entry it =
            in_second_group() ? read_sliced_entry(block, keys, index) : read_double_entry(block, index);
        if (it.in_use) {
            head.print_row(fill("%3x     %2x%s\n", {index, it.profile, it.type ? wildcard_key_text(it) : ""}));
            if (verbose && it.has_width)
                print(" data: %s\n mask: %s\n", raw_slices(it, &ternary::data), raw_slices(it, &ternary::mask));
        }
        index += in_second_group() ? static_cast<uint32_t>(it.slices.size()) : 1;
    }
}

void show_partition_defaults(const cfa_block& block, bool verbose) {
    const memory pointers = block.table(lkup_pf_dflt_arp_mem, 16);
    print("\n[CFA Lookup Partition Default Action Record Pointer]*%d @%08x\n", pointers.entries, pointers.address);
    heading head(partitions_head("Dflt", pointers.entries));
    for (uint32_t partition = 0; partition < pointers.entries; ++partition) {
        const entry it = pointers[partition];
        if (it.dead()) break;
        head.print_row(partition_cell(it, "lkup part dflt arp mem", verbose));
    }
    print("\n\n");
}

}

void cdbg_show_cfa_lookup(engine side, section_flags flags) {
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) return cdbg_show_cfa_em_records(block, flags);

    profiles keys(block);
    show_table(em_pointers, block.table(lkup_em_rec_pointer_mem, 4096, 2), flags.verbose);
    show_em_records(block, keys, flags.verbose);
    show_wildcard_entries(block, keys, flags.verbose);
    show_table(wildcard_records, block.table(lkup_tcam_record_mem, cfa_entries().wildcards), flags.verbose);
    show_partition_defaults(block, flags.verbose);
}
