// Prints the encapsulation records of a classification engine. Each record describes the VLAN tags and outer headers
// that the engine adds to a packet.
#include "debug/sections/classification/block.h"
#include <utility>

namespace {

using namespace debug;

// Fields in the first 64 bits of an encapsulation record. They say which headers the record contains.
constexpr formats::field valid{63, 1}, flag_c{62, 1}, tag_action{58, 4}, l2{57, 1}, l3{54, 3}, l4{51, 3}, tunnel{48, 3};

struct tag_form {
    const char* action;
    const char* wide_action;
    uint32_t tags = 0;
    bool with_priority = false;
};
// clang-format off
constexpr tag_form tag_forms[] = { // one for each tag action; from 8 on, the action's low bits are a priority
    {"NOP",                               ""},
    {"Add 1 tag, use PRI",                "VTAG: 1 tag, use PRI\n",         1, true},
    {"Add 1 tag, use inner VLAN PRI",     "VTAG: 1 tag, use inner PRI\n",   1},
    {"Add 1 tag, use diff serve for PRI", "VTAG: 1 tag, use diff serve\n",  1},
    {"Add 2 tag, use PRI",                "VTAG: 2 tags, use PRI\n",        2, true},
    {"Add 2 tag, use diff serve for PRI", "VTAG: 2 tags, use diff serve\n", 2},
    {"Add 0 tag, use inner VLAN PRI",     "VTAG: 0 tags, use inner PRI\n"},
    {"Add 0 tag, use diff serve for PRI", "VTAG: 0 tags, use diff serve\n"},
    {"Add 0 tag, use PRI: %x",            "\tVTAG: 0 tags, remap with immediate PRI\n"},
};
// clang-format on
constexpr uint32_t immediate_priority = 8;

const tag_form& tags_of(const entry& record) { return tag_forms[std::min(record(tag_action), immediate_priority)]; }

struct region {
    uint32_t number, control_offset;
    reg control;
    uint32_t format, records, offset, base_id;
};

std::vector<region> read_regions(const cfa_block& block) {
    constexpr uint32_t record_counts[] = {0, 32, 64, 128, 256, 512, 1024, 2048};

    const bool second = in_second_group();
    std::vector<region> regions;
    for (uint32_t i = 0, base_id = 0; i < 4; base_id += regions[i++].records) {
        const uint32_t address = second ? actp4_ecr0_cfg0 + 4 * i : act_ecr0_cfg0 + 8 * i;
        const uint32_t offset = block.at(address) - block.base;
        const reg r = block[address];
        regions.push_back(second ? region{i, offset, r, r(24, 26), record_counts[r(20, 22)], 8 * r(0, 15), base_id}
                                 : region{i, offset, r, r(14, 16), record_counts[r(17, 19)], 8 * r(0, 12), base_id});
    }
    return regions;
}

// Returns the printed line for one VLAN tag of an encapsulation record. TPID is the number of the record's bit at which
// the tag's type begins, and TCI the one at which its priority and VLAN id begin.
std::string tag_line(const char* name, const entry& record, unsigned tpid, unsigned tci) {
    const std::string priority = tags_of(record).with_priority ? format(" PRI: %x", record(tci + 13, tci + 15)) : "";
    return fill("%30s%s TPID: %x%s VID: %x\n", {"", name, record(tpid, tpid + 15), priority, record(tci, tci + 11)});
}

std::string record_lines(const entry& record) {
    constexpr line headers = {" %4x %d   %x   %x  %x  %x   %x     ", {number, flag_c, tag_action, l2, l3, l4, tunnel}};

    const tag_form& form = tags_of(record);
    std::string text = headers.of(record) + fill(form.action, {record(tag_action) & 7}) + "\n";
    if (form.tags > 0) text += tag_line(form.tags == 2 ? "OVLAN" : "IVLAN", record, 32, 16);
    if (form.tags > 1) text += tag_line("IVLAN", record, 0, 80);
    return text;
}

void show_records(const memory& records, bool verbose) {
    heading head("  Ptr C|VTAG|L2|L3|L4|Tunnel|\n===== =|====|==|==|==|======|\n");
    records.walk([&](const entry& it) {
        if (!it(valid)) return;

        head.print_row(record_lines(it));
        if (verbose)
            print("%08x: %08x %08x %08x %08x\n", it.address, it.words[0], it.words[1], it.words[2], it.words[3]);
    });
}

// Reads an encapsulation record on the chips of the Tavik group, 32 or 64 bits at a time. In such a record, the network
// headers follow each other without gaps. Of each 64 bits, the upper half comes first.
struct packed_words {
    explicit packed_words(uint32_t address) : next(address) {}

    entry whole() { return read_entry(view::host, std::exchange(next, next + 8), 2); }
    reg half() {
        if (lower) return *std::exchange(lower, std::nullopt);

        const entry word = whole();
        lower = reg{word.words[0]};
        return {word.words[1]};
    }

    uint32_t next;
    std::optional<reg> lower;
};

// Prints the VLAN tags in an encapsulation record. If there is only one tag, the next header begins in the lower half
// of the 64 bits that contain the tag.
void show_packed_tags(packed_words& words, uint32_t tags) {
    if (tags == 0) return print("\n");

    const entry first = words.whole();
    print("%04x:%x:%03x", first(32, 47), first(28, 31), first(16, 27));
    if (tags == 1) {
        words.lower = reg{first.words[0]};
        return print("\n");
    }
    const entry second = words.whole();
    print(" 0000:%x:%03x\n", second(60, 63), second(48, 59));
}

void show_ipv4(packed_words& words, uint32_t tags) {
    const reg first = words.half(), second = words.half(), third = words.half();
    print("L3v4 %x:%x:%02x %04x:%04x %04x %08x\n", first(28, 31), first(24, 27), first(16, 23), first(0, 15),
          second(16, 31), second(0, 15), third);
    if (tags == 2) words.next -= 4; // the next record may begin 12 bytes after the start of this header
}

void show_ipv6(packed_words& words, uint32_t tags) {
    const reg first = words.half(), second = words.half();
    const reg address[] = {words.half(), words.half(), words.half(), words.half()};
    print("L3v6 %x:%02x:%05x:%04x %x:%x %08x:%08x:%08x:%03x%s%05x\n", first(28, 31), first(20, 27), first(0, 19),
          second(16, 31), second(8, 15), second(0, 7), address[0], address[1], address[2], address[3](20, 31),
          tags == 1 ? "\n" : "", address[3](0, 19));
}

void show_labels(packed_words& words) {
    constexpr uint32_t most_labels = 7;

    print("MPLS:");
    for (uint32_t count = 1;; ++count) {
        const reg label = words.half();
        const bool last = label[23] || count == most_labels;
        print("%02x:%x:%x:%05x%s", label(24, 31), label[23], label(20, 22), label(0, 19), last ? "\n" : " ");
        if (last) return;
    }
}

// Prints an encapsulation record. Returns the address at which the next record may begin.
uint32_t show_packed_record(const entry& record) {
    constexpr line headers = {"%04x %x    %x    %x    %x    %x   %x\n",
                              {number, valid, tag_action, l2, l3, l4, tunnel}};
    constexpr line address = {"L2 %02x:%02x:%02x:%02x:%02x:%02x ",
                              {{40, 47}, {32, 39}, {24, 31}, {16, 23}, {8, 15}, {0, 7}}};
    enum network : uint32_t { ipv4 = 4, ipv6, mpls_unicast, mpls_multicast };

    shell::print(headers.of(record));
    const bool has_headers = record(l2) || record(l3) || record(l4) || record(tunnel);
    if (!has_headers && record(tag_action) == immediate_priority) return record.address + 4;

    if (record(l2)) shell::print(address.of(record));
    if (record(tag_action) <= immediate_priority) shell::print(tags_of(record).wide_action);

    packed_words words(record.address + (record(l2) ? 8 : 0));
    const uint32_t tags = tags_of(record).tags;
    show_packed_tags(words, tags);
    if (record(l3) == ipv4) show_ipv4(words, tags);
    if (record(l3) == ipv6) show_ipv6(words, tags);
    if (record(l3) >= mpls_unicast) show_labels(words);
    return std::max(words.next, record.address + 8);
}

void cdbg_show_cfa_encap_records(const cfa_block& block) {
    const uint32_t sram = action_memory(block), start = sram + 0x800, end = sram + 0x2800;
    print("Encap Format0: Range %08x <-> %08x\nidx: v | vt | l2 | l3 | l4 | t \n", start, end);
    for (uint32_t at = start; at < end;) {
        entry record = read_entry(view::host, at, 2);
        record.number = (at - sram) / 32;
        at = record(valid) ? show_packed_record(record) : at + 4;
    }
}

}

void cdbg_show_cfa_encap(engine side, section_flags flags) {
    constexpr const char* record_bytes[] = {"2", "8", "16", "32", "64", "128", "?", "?"};
    constexpr uint32_t of_tags = 2; // the only record format that the tool can decode
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) return cdbg_show_cfa_encap_records(block);

    print("cfa encap\n");
    const std::vector<region> regions = read_regions(block);
    for (const region& it : regions) {
        print(" ecr%d[%08x]@%03x|size:%d(%sB)*%d encaps baseAddr=%04x baseId=%05x\n", it.number, it.control,
              it.control_offset, it.format, record_bytes[it.format], it.records, it.offset, it.base_id);
    }
    for (const region& it : regions) {
        if (it.records == 0) continue;

        const uint32_t address = action_memory(block) + it.offset;
        print_part_title(format("ECR %u@%x", it.number, address));
        if (it.format == of_tags) show_records({block.from, address, it.records, 4}, flags.verbose);
    }
    print("\n");
}
