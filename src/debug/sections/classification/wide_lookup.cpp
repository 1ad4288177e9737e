// Prints the lookup stage of the Tavik group. An entry of its TCAM has four slices, and a key takes one, two or all
// four of them.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;

constexpr uint32_t tcam_index = 0x125004, tcam_mask = 0x125020, tcam_data = 0x1250A0;
constexpr uint32_t em_pointers = 0x158000, action_records = 0x160000, em_records = 0x180000;

// A key consists of slices. The tool decodes only the two highest ones, and joins them to one string of bits. In this
// string, the highest slice begins at bit 160.
constexpr uint16_t upper = 160;
constexpr column first(uint16_t low, uint16_t high) {
    return {static_cast<uint16_t>(upper + low), static_cast<uint16_t>(upper + high)};
}
constexpr column profile = first(152, 159), l2_context = first(142, 151), tunnel_type = first(138, 141);

struct key_form {
    const char* head;
    line row;
};
constexpr uint8_t of_ipv6 = 2, none = 0xFF;

// clang-format off
constexpr key_form key_forms[] = { // one for each key type
    {"dir key idx   prof l2_ctxt\n", {"%02x   %03x\n", {profile, l2_context}}},
    {"dir key idx  prof l2_ctxt ttype tid      proto  sip      dip     sport dport\n",
     {"%02x    %03x    %01x    %08x %02x   %08x %08x  %04x  %02x%02x\n",
      {profile, l2_context, tunnel_type, first(106, 137), first(34, 41), first(74, 105), first(42, 73), first(18, 33),
       first(2, 9), first(10, 17)}}},
    {"dir key idx  prof l2_ctxt ttype proto sport dport\n",
     {"%02x    %03x    %01x    %02x    %04x  %04x\n", {profile, l2_context, tunnel_type, {34, 41}, {18, 33}, {2, 17}}}},
    {"dir key idx  prof l2_ctxt ttype tid      dmac                ivv\n",
     {"%02x    %03x    %01x    %06x   %02x:%02x:%02x:%02x:%02x:%02x   %03x\n",
      {profile, l2_context, tunnel_type, first(114, 137), first(106, 113), first(98, 105), first(90, 97), first(82, 89),
       first(74, 81), first(66, 73), first(54, 65)}}},
};

constexpr uint8_t key_types[] = { // the key type of each profile
    1, 1, 1, 2, 1,    1, 1, 1, 2, 2, 2, 2, 1, 0, 0,    0,
    1, 1, 3, 1, 2, none, 0, 0, 0, 0, 0, 0, 0, 0, none, none,
    none, 0,
};

struct opcode {
    const char* name;
    line operands;
};
constexpr column target(20, 35), context(0, 13);
constexpr opcode opcodes[] = {
    {"Normal  ", {"act %04x cnxt %04x", {target, context}}},
    {"RFS Fast", {"dest 0x%04x ring 0x%04x", {target, context}}},
    {"Fast    ", {"dest 0x%04x", {target}}},
    {"RFS Act ", {"act %04x ring %04x", {target, context}}},
    {"Recycle ", {"md %04x", {target}}},
};
// clang-format on

constexpr formats::field slice_width{160, 2}, slice_valid{162, 1}; // above the key's bits; only the data has them

struct slice {
    entry data, mask;
};
using key = std::vector<slice>; // the highest slice first

entry upper_slices(const key& slices, entry slice::*half) {
    entry joined = {dwords(2 * upper / 32)};
    std::copy_n((slices[0].*half).words.begin(), upper / 32, joined.words.begin() + upper / 32);
    if (slices.size() > 1) std::copy_n((slices[1].*half).words.begin(), upper / 32, joined.words.begin());
    return joined;
}

std::string ipv6_at(const entry& bits, unsigned low) {
    std::string text;
    for (unsigned group = 8; group-- > 0;)
        text += format(group ? "%04x:" : "%04x", bits(low + 16 * group, low + 16 * group + 15));
    return text;
}

// Prints an IPv6 address and its mask. If the mask is 0, the address is printed as 0, too.
void show_ipv6(const char* name, const entry& data, const entry& mask, unsigned low) {
    const std::string cared_for = ipv6_at(mask, low);
    print("%17s %s\n%17s %s\n", name, cared_for == ipv6_at({}, 0) ? cared_for : ipv6_at(data, low), "", cared_for);
}

void cdbg_show_cfa_em_key(bool te, uint32_t index, const key& slices) {
    entry data = upper_slices(slices, &slice::data), mask = upper_slices(slices, &slice::mask);
    const uint8_t type = data(profile.bits) < std::size(key_types) ? key_types[data(profile.bits)] : none;
    if (type == none) return;

    if (!mask(l2_context.bits)) formats::set(data.words, l2_context.bits, 0);
    shell::print(key_forms[type].head);
    for (const entry* half : {&data, &mask})
        print(" %01x  %02x  %04x  %s", te, type, index, key_forms[type].row.of(*half));
    if (type != of_ipv6) return;

    show_ipv6("sip", data, mask, upper + 10);
    show_ipv6("dip", data, mask, 42);
}

void cdbg_show_cfa_em_action(bool te, uint32_t index, const entry& record) {
    const uint32_t code = record(17, 19);
    if (code >= std::size(opcodes)) return print("Opcode %x is invalid!\n", code);
    print("%s: dir %x tcam_idx %04x str %x mp %x %s\n\n", opcodes[code].name, te, index, record(36, 37), record(14, 16),
          opcodes[code].operands.of(record));
}

std::string raw(const key& slices, entry slice::*half) {
    std::string text;
    for (const slice& it : slices) text += (it.*half).dotted(upper / 32) + ".";
    return text;
}

// Prints the keys of a TCAM entry. Returns how many valid slices it has found.
uint32_t cdbg_show_cfa_em_entry(const cfa_block& block, uint32_t number, const std::array<slice, 4>& slices,
                                bool verbose) {
    constexpr uint32_t slices_by_width[] = {1, 0, 2, 4};

    uint32_t met = 0;
    for (uint32_t s = 0; s < slices.size(); ++s) {
        if (!slices[s].data(slice_valid)) continue;

        ++met;
        const uint32_t width = slices_by_width[slices[s].data(slice_width)], index = 4 * number + s;
        if (width == 4 && s != 0) break;
        if (width == 0 || s % width != 0) continue;

        const key whole(slices.rend() - s - width, slices.rend() - s);
        cdbg_show_cfa_em_key(block.te, index, whole);
        cdbg_show_cfa_em_action(block.te, index,
                                read_entry(view::host, block.memories + action_records + 8 * index, 2));
        if (verbose) print(" data: %s\n mask: %s\n\n", raw(whole, &slice::data), raw(whole, &slice::mask));
        s += width - 1;
    }
    return met;
}

std::array<slice, 4> read_slices(const cfa_block& block, uint32_t number) {
    store(view::host, block.memories + tcam_index, number);
    std::array<slice, 4> slices;
    for (uint32_t offset = 0; slice & it : slices) {
        it.data = read_entry(view::host, block.memories + tcam_data + offset, 6);
        it.mask = read_entry(view::host, block.memories + tcam_mask + offset, 5);
        offset += 32;
    }
    return slices;
}

void print_total(uint32_t count, const char* before = "") {
    if (count) print("%sTotal count: %d\n", before, count);
}

// Prints the pointers to the exact-match records, and returns the valid ones.
dwords show_pointers(const cfa_block& block, bool verbose) {
    constexpr line row = {"%4x  %x %4x %x %4x %x %4x %x %4x\n",
                          {number, 15, {0, 14}, 31, {16, 30}, 47, {32, 46}, 63, {48, 62}}};

    const memory buckets = {view::host, block.memories + em_pointers, 4096, 2};
    print("\n[CFA EM Record Ptr]*%d @%08x\n", 4 * buckets.entries, buckets.address);
    heading head("        EM |   EM |   EM |   EM |\n"
                 "        Rec|   Rec|   Rec|   Rec|\n"
                 " id   v Ptr0|v Ptr1|v Ptr2|v Ptr3|\n"
                 "==== =======|======|======|======|\n");
    dwords pointers;
    buckets.walk([&](const entry& it) {
        const size_t before = pointers.size();
        for (unsigned low = 0; low < 64; low += 16)
            if (it[low + 15]) pointers.push_back(it(low, low + 14));
        if (pointers.size() > before) head.print_row(row.of(it) + (verbose ? raw_line("em rec ptr", it) : ""));
    });
    return pointers;
}

}

void cdbg_show_cfa_em_records(const cfa_block& block, section_flags flags) {
    const dwords pointers = show_pointers(block, flags.verbose);
    print_total(static_cast<uint32_t>(pointers.size()), "\n");
    shell::print(em_records_head);
    // The tool can't decode these records. It only checks that they can be read.
    for (const uint32_t pointer : pointers) fetch(view::host, block.memories + em_records + 16 * pointer, 32);
    print_total(static_cast<uint32_t>(pointers.size()));

    const uint32_t entries = cfa_entries().wildcards;
    print("\n[CFA Lookup TCAM]*%d @%08x\n     |     |    |\n     |WC   | WC |\n id  |Prof | Key|\n=== =|=====|====|\n",
          entries, block.base);
    uint32_t slices = 0;
    for (uint32_t i = 0; i < entries; ++i)
        slices += cdbg_show_cfa_em_entry(block, i, read_slices(block, i), flags.verbose);
    print_total(slices);
}
