// Prints the action records of the Tavik group, which say what happens to a packet. Their memory has fixed regions, and
// each region belongs either to the firmware or to the driver.
#include "debug/sections/classification/block.h"
#include <set>

namespace {

using namespace debug;

struct record_form {
    const char *name, *head;
    uint32_t dwords_each;
    bool (*in_use)(const entry&);
    formats::field hit, counters;
    line row;
};

// clang-format off
constexpr record_form format0 = {
    "Format0", "idx: t | h | d | vld | cc | mir | ud | vnic | s_ptr | s_o | m_ptr | decap |   pkts   |     bytes      |\n",
    2, [](const entry& it) { return it(9, 31) || it(32, 63); }, {60, 1}, {24, 16},
    {"%04x %x   %x   %x   %x     %x    %x     %x    %03x    %04x    %x      %03x       %x    ",
     {number, {61, 63}, 60, 59, {57, 58}, 56, {52, 55}, 51, {40, 50}, {24, 39}, 23, {13, 22}, {9, 12}}},
};
constexpr record_form format1 = {
    "\nFormat1",
    "idx: t | h | d | vld | cc | mir | ud | vnic | s_ptr | s_o | m_ptr | dcap | m_ptr | e_ptr | sp_ptr |   pkts   |"
    "     bytes      |\n",
    4, [](const entry& it) { return it(125, 127) == 1; }, {124, 1}, {88, 16},
    {"%04x %x   %x   %x   %x     %x    %x     %x    %03x    %04x    %x     %03x      %x     %04x    %04x    %04x     ",
     {number, {125, 127}, 124, 123, {121, 122}, 120, {116, 119}, 115, {104, 114}, {88, 103}, 87, {77, 86}, {73, 76},
      {32, 47}, {16, 31}, {0, 15}}},
};

constexpr line first_of_group = {
    "%04x %x   %02x     %x    %04x   %04x   %04x   %04x   %04x   %04x   %04x\n",
    {number, {125, 127}, {117, 124}, 116, {96, 111}, {80, 95}, {64, 79}, {48, 63}, {32, 47}, {16, 31}, {0, 15}}};
constexpr line rest_of_group = {
    "%04x          %04x   %04x   %04x   %04x   %04x   %04x   %04x   %04x\n",
    {number, {112, 127}, {96, 111}, {80, 95}, {64, 79}, {48, 63}, {32, 47}, {16, 31}, {0, 15}}};

struct region {
    const char* owner;
    const record_form* records; // null if the region contains multicast groups
    uint32_t offset, size;
};
constexpr region regions[] = {
    {"AFM", &format0, 0x09000, 0x07000},
    {"AFM", &format1, 0x40000, 0x40000},
    {"AFM", nullptr,  0x40000, 0x40000},
    {"ZQ",  &format0, 0x20000, 0x20000},
    {"ZQ",  &format1, 0x20000, 0x20000},
};
// clang-format on

// Returns the entry to which POINTER leads. POINTER is the entry's offset in the memory, in units of eight bytes. It is
// also printed as the entry's number.
entry pointed_to(uint32_t sram, uint32_t pointer, uint32_t dwords_each) {
    entry it = read_entry(view::host, sram + 8 * pointer, dwords_each);
    it.number = pointer;
    return it;
}

std::string with_counters(uint32_t sram, const record_form& form, const entry& record) {
    const entry counters = pointed_to(sram, record(form.counters), 2);
    return form.row.of(record) + fill("%10d %16ld\n", {counters(35, 63), formats::get(counters.words, {0, 35})});
}

void show_records(uint32_t sram, const region& it, hits treatment) {
    const record_form& form = *it.records;
    print("%s: Range %08x <-> %08x\n%s", form.name, sram + it.offset, sram + it.offset + it.size, form.head);
    for (uint32_t offset = it.offset; offset < it.offset + it.size; offset += 4 * form.dwords_each) {
        entry record = pointed_to(sram, offset / 8, form.dwords_each);
        if (!form.in_use(record)) continue;

        shell::print(with_counters(sram, form, record));
        if (treatment == hits::kept || !record(form.hit)) continue;

        formats::set(record.words, form.hit, 0);
        store(view::host, record.address, record.words);
        print("After clearing Hit bit\n%s", with_counters(sram, form, pointed_to(sram, offset / 8, form.dwords_each)));
    }
}

void show_chain(uint32_t sram, uint32_t pointer) {
    print("              nptr | ptr6 | ptr5 | ptr4 | ptr3 | ptr2 | ptr1 | ptr0\n");
    // The chain ends at a null pointer, at 0xDEAD, or at an entry that was already printed.
    for (std::set<uint32_t> ends = {0, 0xDEAD}; ends.insert(pointer).second;) {
        const entry it = pointed_to(sram, pointer, 4);
        shell::print(rest_of_group.of(it));
        pointer = it(112, 127);
    }
}

void show_groups(uint32_t sram, const region& it) {
    constexpr uint32_t group_type = 4;

    print("\nMCG: Range %08x <-> %08x\nidx: t | cnt | sko | nptr | ptr5 | ptr4 | ptr3 | ptr2 | ptr1 | ptr0\n",
          sram + it.offset, sram + it.offset + it.size);
    for (uint32_t offset = it.offset; offset < it.offset + it.size; offset += 16) {
        const entry first = pointed_to(sram, offset / 8, 4);
        const uint32_t next = first(96, 111);
        if (first(125, 127) != group_type || !first[116] || first(112, 115) || (next && next < it.offset / 8)) continue;

        shell::print(first_of_group.of(first));
        if (next) show_chain(sram, next);
    }
}

}

void cdbg_show_cfa_action_records(const cfa_block& block, hits treatment) {
    for (const region& it : regions) {
        print("\n%s: ", it.owner);
        it.records ? show_records(action_memory(block), it, treatment) : show_groups(action_memory(block), it);
    }
}
