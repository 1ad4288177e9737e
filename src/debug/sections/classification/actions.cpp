// Prints an engine's action records, which say what happens to a packet. The records are in four regions, each with one
// format. Multicast groups follow after them.
#include "classify/actions/action_layouts.h"
#include "debug/sections/classification/block.h"
#include "shell/display.h"
#include <utility>

namespace {

using namespace debug;
using classify::act_field;
using enum act_field;

constexpr uint32_t record_counts[] = {0, 256, 512, 1024, 2048, 4096, 8192, 16384}; // one for each size code
constexpr uint32_t short_formats = 5; // formats 5 and 6 don't exist, and format 7 is the full record

struct record_form {
    const char *re_head, *te_head, *row;
    std::array<act_field, 12> columns; // the fields after the record's number; ROW has a conversion for each
    bool counts_from_base_id = false;
};

// clang-format off
constexpr record_form first_forms[short_formats] = {
    {"  Ptr Hit|Drop|Mirror|Meter|VLAN|vnic\n===== ===|====|======|=====|====|====\n",
     "  Ptr Hit|Drop|Mirror|Meter|VLAN|vport\n===== ===|====|======|=====|====|=====\n",
     " %4x  %d   %d    %2d      %d     %d  %3x\n", {hit, drop, mirror, meter, vlan, vnic}},
    {"  Ptr Hit|Drop|Encap|Port Map\n===== ===|====|=====|========\n", nullptr,
     " %4x  %d   %d   %3x     %x\n", {hit, drop, encap_ptr, vnic}},
    {"  Ptr Hit|Drop|Mirror|Meter|VLAN|vnic|Decap|TTL|Meter Ptr\n"
     "===== ===|====|======|=====|====|====|=====|===|=========\n",
     "  Ptr Hit|Drop|Mirror|Meter|VLAN|vport|Decap|TTL|Meter Ptr\n"
     "===== ===|====|======|=====|====|=====|=====|===|=========\n",
     " %4x  %d   %d    %2d      %d     %d   %3x     %x    %d    %3x\n",
     {hit, drop, mirror, meter, vlan, vnic, decap, ttl, meter_ptr}},
    {"  Ptr Hit|Drop|Mirror|Meter|VLAN|vnic|Decap|TTL|Encap Ptr\n"
     "===== ===|====|======|=====|====|====|=====|===|=========\n",
     "  Ptr Hit|Drop|Mirror|Meter|VLAN|vport|Decap|TTL|Encap Ptr\n"
     "===== ===|====|======|=====|====|=====|=====|===|=========\n",
     " %4x  %d   %d    %2d      %d     %d   %3x     %x   %d   %3x\n",
     {hit, drop, mirror, meter, vlan, vnic, decap, ttl, encap_ptr}},
    {"         |    |      |     |    |    |     |   |Meter|TCP|IP |Encap\n"
     "  Ptr Hit|Drop|Mirror|Meter|VLAN|vnic|Decap|TTL| Ptr |Ptr|Ptr| Ptr\n"
     "===== ===|====|======|=====|====|====|=====|===|=====|===|===|=====\n",
     "         |    |      |     |    |     |     |   |Meter|TCP|IP |Encap\n"
     "  Ptr Hit|Drop|Mirror|Meter|VLAN|vport|Decap|TTL| Ptr |Ptr|Ptr| Ptr\n"
     "===== ===|====|======|=====|====|=====|=====|===|=====|===|===|=====\n",
     " %4x  %d   %d    %2d      %d     %d  %3x    %x  %d  %3x   %3x  %3x   %3x\n",
     {hit, drop, mirror, meter, vlan, vnic, decap, ttl, meter_ptr, tcp_ptr, ip_ptr, encap_ptr}},
};

constexpr record_form second_forms[short_formats] = {
    {"  Ptr Hit|Drop|Mirror|vnic\n===== ===|====|======|====\n",
     "  Ptr Hit|Drop|Mirror|vport\n===== ===|====|======|=====\n",
     " %4x  %d   %d    %2d    %3x\n", {hit, drop, mirror, vnic}, true},
    {"  Ptr Hit|Mirror|Port Map\n===== ===|======|========\n", nullptr,
     " %4x  %d   %3x     %x\n", {hit, mirror, vnic}},
    {"   Id Hit|Drop|Mirror|Meter|VLAN|vnic|Decap|Meter Ptr\n===== ===|====|======|=====|====|====|=====|=========\n",
     "   Id Hit|Drop|Mirror|Meter|VLAN|vport|Decap|Meter Ptr\n===== ===|====|======|=====|====|=====|=====|=========\n",
     " %4x  %d   %d    %2d      %d     %d  %3x     %x    %3x\n",
     {hit, drop, mirror, meter, vlan, vnic, decap, meter_ptr}, true},
    {"   Id Hit|Drop|Mirror|VLAN|vnic|Decap|Encap Ptr\n===== ===|====|======|====|====|=====|=========\n",
     "   Id Hit|Drop|Mirror|VLAN|vport|Decap|Encap Ptr\n===== ===|====|======|====|=====|=====|=========\n",
     " %4x  %d   %d    %2d      %d   %3x     %x   %3x\n", {hit, drop, mirror, vlan, vnic, decap, encap_ptr}, true},
    {"         |    |     |    |    |     |Meter|TCP|IP |Src|Encap\n"
     "  Ptr Hit|Drop|Meter|VLAN|vnic|Decap| Ptr |Ptr|Ptr|Dst| Ptr\n"
     "===== ===|====|=====|====|====|=====|=====|===|===|===|=====\n",
     "         |    |     |    |     |     |Meter|TCP|IP |Src|Encap\n"
     "  Ptr Hit|Drop|Meter|VLAN|vport|Decap| Ptr |Ptr|Ptr|Dst| Ptr\n"
     "===== ===|====|=====|====|=====|=====|=====|===|===|===|=====\n",
     " %4x  %d   %d     %d     %d   %3x    %x    %3x  %3x %3x  %d   %3x\n",
     {hit, drop, meter, vlan, vnic, decap, meter_ptr, tcp_ptr, ip_ptr, nat_select, encap_ptr}},
};

// A full record has no number, so its row begins with its offset in the memory. The rows of multicast groups do the
// same.
constexpr const char* full_head =
    "       |    |      |   |    |vnic |    |   |Meter|TCP|IP |Encap|Ctr|Flow|Agg|Rate\n"
    "  Ptr H|Drop|Mirror|Mtr|VLAN|vport|Dcap|TTL| Ptr |Ptr|Ptr| Ptr |Ptr|Ptr |Ptr|Ptr \n"
    "===== =|====|======|===|====|=====|====|===|=====|===|===|=====|===|====|===|====\n";
constexpr const char* full_row = "%5x %d %4d %6d %3d %4d %5x %4x %3x %5x %3x %3x %5x %3x %4x %3x %4x\n";
constexpr act_field full_columns[] = {
    hit, drop, mirror, meter, vlan, vnic, decap, ttl, meter_ptr, tcp_ptr, ip_ptr, encap_ptr,
    ctr_ptr, flow_st_ptr, agg_ctr_ptr, rate_ctr_ptr,
};
// clang-format on

// The layout of the action records of format 1 on the second group of chips (Nimbra B and Skarrow). The driver's own
// layout lacks the hit bit, because the driver never writes it.
constexpr classify::action_layout port_map = {8, {{{vnic, {0, 5}}, {mirror, {5, 2}}, {hit, {7, 1}}}}};

struct region {
    uint32_t number;
    reg control;
    uint32_t format, records, offset, base_id;
};

struct action_stage {
    explicit action_stage(const cfa_block& block) : cfa(block), sram(action_memory(block)) {
        const registers r(block.from, block.at(act_abcr), 10);
        control = r[0];
        for (uint32_t i = 0; i < regions.size(); ++i) {
            const reg it = r[4 + 4 * i];
            const uint32_t offset = it(0, 15) * (in_second_group() ? 8 : 2);
            regions[i] = {i, it, it(19, 21), record_counts[it(16, 18)], offset, records};
            records += regions[i].records;
        }
    }

    const cfa_block& cfa;
    uint32_t sram, records = 0;
    reg control;
    std::array<region, 4> regions;
};

uint32_t record_bytes(uint32_t format) {
    constexpr uint32_t sizes[] = {2, 2, 4, 4, 8, 0, 0, 16};
    return format == 1 && in_second_group() ? 1 : sizes[format];
}

uint32_t sram_size() { return in_second_group() ? 0x60000 : 0x20000; }
uint32_t sram_in_use() { return !on_fpga() ? sram_size() : in_second_group() ? 0x8000 : 0x10000; }

const classify::action_layout& layout_of(const action_stage& stage, uint32_t format) {
    return classify::action_layout_of(static_cast<uint8_t>(format), in_second_group(), stage.cfa.te);
}

void show_control(const action_stage& stage) {
    const reg on = stage.control;
    print("cfa actions@%08x\n", stage.cfa.at(act_abcr));
    print("  abcr[%08x]@04|en:bypass=%d qcnIns=%d qcnDlt=%d mcast=%d vtagEdit=%d vebRemap=%d\n", on, on[0], on[2],
          on[1], on[3], on[4], on[9]);
    for (const region& it : stage.regions) {
        print(" arcr%d[%08x]@%02x|format:%d(%dB)*%d recs baseAddr=%05x baseId=%05x\n", it.number, it.control,
              8 + 4 * it.number, it.format, record_bytes(it.format), it.records, it.offset, it.base_id);
    }
}

// Prints an action record. If the records of this chip don't have one of the fields in COLUMNS, the field's column
// shows 0.
void print_record(const char* row, uint32_t first_cell, std::span<const act_field> columns,
                  const classify::action_layout& layout, const entry& record) {
    std::vector<value> cells = {first_cell};
    for (const act_field name : columns) cells.emplace_back(record(layout[name]));
    shell::print(fill(row, cells));
}

// Calls VISIT for each record in a region. Blank records are left out.
void walk_records(const action_stage& stage, const region& it, const std::function<void(const entry&)>& visit) {
    const uint32_t start = stage.sram + it.offset, bytes = record_bytes(it.format);
    if (bytes >= 4) return memory{stage.cfa.from, start, it.records, bytes / 4}.walk(visit);

    const uint32_t in_word = 4 / bytes, bits = 8 * bytes;
    memory{stage.cfa.from, start, it.records / in_word}.walk([&](const entry& word) {
        for (uint32_t i = 0; i < in_word; ++i) {
            if (const uint32_t record = word(bits * i, bits * (i + 1) - 1))
                visit({{record}, in_word * word.number + i});
        }
    });
}

void show_regions(const action_stage& stage) {
    std::array<bool, short_formats> has_head{};
    for (const region& it : stage.regions) {
        if (it.format >= short_formats) continue;

        const record_form& form = (in_second_group() ? second_forms : first_forms)[it.format];
        const auto& layout = in_second_group() && it.format == 1 ? port_map : layout_of(stage, it.format);
        walk_records(stage, it, [&](const entry& record) {
            if (!std::exchange(has_head[it.format], true)) {
                print_part_title(format("Region %u@%x", it.number, stage.sram + it.offset));
                shell::print(stage.cfa.te && form.te_head ? form.te_head : form.re_head);
            }
            const uint32_t id = record.number + (form.counts_from_base_id ? it.base_id : 0);
            print_record(form.row, id, form.columns, layout, record);
        });
    }
}

void show_full_records(const action_stage& stage, const region& it) {
    bool has_head = false;
    walk_records(stage, it, [&](const entry& record) {
        if (record(classify::multicast::valid)) return; // this entry is a multicast group

        if (!std::exchange(has_head, true)) {
            print_part_title(format("Full @%x", stage.sram + it.offset));
            shell::print(full_head);
        }
        print_record(full_row, record.address - stage.sram, full_columns, layout_of(stage, it.format), record);
    });
}

std::string pointers_in(const entry& record, uint32_t count) {
    std::string text;
    for (uint32_t i = 0; i < count; ++i) text += format("   %4x", record(16 * i, 16 * i + 15));
    return text;
}

// Prints a multicast group. Returns how many more entries the group takes after its first one.
uint32_t show_multicast_group(const action_stage& stage, const entry& first) {
    namespace group = classify::multicast;
    constexpr uint32_t in_first = 6, in_further = 8;

    const uint32_t members = first(group::members);
    print_part_title(format("Mcast @%x", first.address));
    print("      Rep|Src|Cntr|          Action Record\n"
          "  Ptr Cnt|KO |Idx |Ptr  0|Ptr  1|Ptr  2|Ptr  3|Ptr  4|Ptr  5\n"
          "===== ===|===|====|======|======|======|======|======|======\n"
          " %4x  %x  %d  %4x%s\n",
          first.address - stage.sram, members, first(group::source_knockout), first(group::counter),
          pointers_in(first, in_first));

    const memory further = {stage.cfa.from, first.address + 16,
                            members > in_first ? (members - in_first) / in_further + 1 : 0, 4};
    for (uint32_t k = 0; k < further.entries; ++k) {
        std::string labels, rules;
        for (uint32_t i = 0; i < in_further; ++i) {
            labels += format("|Ptr %2x", in_first + in_further * k + i);
            rules += "|======";
        }
        print("\n%18s%s\n%18s%s\n%18s%s\n", "", labels, "", rules, "", pointers_in(further[k], in_further));
    }
    return further.entries;
}

uint32_t bytes_of(const action_stage& stage, const region& it) {
    return it.records * layout_of(stage, it.format).bits / 8;
}

bool among_short_records(const action_stage& stage, uint32_t offset) {
    return std::ranges::any_of(stage.regions, [&](const region& it) {
        return it.format < short_formats && offset >= it.offset && offset < it.offset + bytes_of(stage, it);
    });
}

// Returns the offset at which the search for multicast groups begins in the engine's memory. On the chips of the second
// group (Nimbra B and Skarrow), a register contains this offset. It must be used, because the encapsulations and source
// properties before it can look like multicast groups. If there is no such offset, the search skips two bytes for each
// action record, although a record can be longer.
uint32_t start_of_groups(const action_stage& stage) {
    const uint32_t programmed = in_second_group() ? 8 * stage.cfa[actp4_mgcr](0, 15) : 0;
    return programmed ? programmed : 2 * stage.records;
}

void show_multicast_groups(const action_stage& stage) {
    for (uint32_t offset = start_of_groups(stage); offset < sram_in_use(); offset += 16) {
        if (among_short_records(stage, offset)) continue; // a record's hit bit would look like the mark of a group

        const entry it = read_entry(stage.cfa.from, stage.sram + offset, 4);
        if (it.dead()) return;
        if (it(classify::multicast::valid) && it(classify::multicast::members) != 0xFF)
            offset += 16 * show_multicast_group(stage, it);
    }
}

void dump_sram(const action_stage& stage) {
    heading head(format("\nAction SRAM @%x\n", stage.sram));
    memory{stage.cfa.from, stage.sram, sram_in_use() / 32, 8}.walk(
        [&](const entry& it) { head.print_row(disp_32bit_array(it.words, it.address - stage.sram)); });
    if (!head.shown()) print("All actions in SRAM are 0\n");
}

// Clears the hit bit of each record in a region. It is the record's highest bit, and shows that a packet has used the
// record. The memory must be written in units of eight bytes.
void clear_hits(const action_stage& stage, const region& it) {
    const uint32_t bits = layout_of(stage, it.format).bits;
    uint64_t hit_bits = 0;
    for (uint32_t bit = bits - 1; bit < 64; bit += bits) hit_bits |= uint64_t{1} << bit;

    // If the control register is damaged, the region may seem to reach into other memories. So its size is limited
    // here.
    const uint32_t bytes = std::min(bytes_of(stage, it), sram_size() - std::min(it.offset, sram_size()));
    memory{stage.cfa.from, stage.sram + it.offset, bytes / 8, 2}.walk([&](entry word) {
        const uint64_t records = formats::get(word.words, {0, 64});
        if (!(records & hit_bits)) return;

        print("Clear hit - %08x: %08x-%08x\n", word.address, word.words[0], word.words[1]);
        formats::set(word.words, {0, 64}, records & ~hit_bits);
        store(stage.cfa.from, word.address, word.words);
    });
}

}

void cdbg_show_cfa_actions(engine side, section_flags flags) {
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) return cdbg_show_cfa_action_records(block, hits::kept);

    const action_stage stage(block);
    show_control(stage);
    show_regions(stage);
    show_multicast_groups(stage);
    for (const region& it : stage.regions)
        if (it.format == classify::full_format) show_full_records(stage, it);
    if (flags.verbose) dump_sram(stage);
    print("\n");
}

void cdbg_cfa_clear_hit(engine side, section_flags) {
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) return cdbg_show_cfa_action_records(block, hits::cleared);

    const action_stage stage(block);
    for (const region& it : stage.regions)
        if (it.format < short_formats) clear_hits(stage, it);
    print("\n");
}
