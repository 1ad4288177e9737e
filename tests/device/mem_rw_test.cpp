#include "bench.h"
#include "device/commands/mem_rw.h"
#include <gtest/gtest.h>

namespace {

std::array<uint8_t, 32> memory; // stands for the firmware's memory

int access(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool secondary) {
    EXPECT_TRUE(secondary);
    EXPECT_EQ(data.size(), op == mem_op::fill ? width : length);
    if (address > memory.size() || length > memory.size() - address) return -1;

    for (uint32_t i = 0; i < length; ++i) {
        uint8_t &there = memory[address + i], &here = data[i % data.size()];
        (op == mem_op::read ? here : there) = op == mem_op::read ? there : here;
    }
    return 0;
}

}

TEST(FirmwareMemory, TakesWholeItemsOrNothing) {
    using enum mem_op;
    struct {
        mem_op op;
        uint32_t width;
        const char* words;
        int status;
        const char* printed;
    } const cases[] = {
        {write, 2, "0 6 1 0x12345 -1", 0, ""},
        {read, 2, "0 6", 0, "0000000:0001 2345 ffff\n"},
        {fill, 1, "8 8 0xa5", 0, ""},
        {write, 8, "0x10 8 0x8899aabbccddeeff", 0, ""},
        {read, 4, "0xc", 0, "0000000:........ ........ ........ a5a5a5a5\n"},
        {read, 8, "0x10 8", 0, "0000010:ccddeeff-8899aabb\n"},
        {read, 1, "0x10 16", 0, "00000010: ff ee dd cc  bb aa 99 88  00 00 00 00  00 00 00 00  ................\n"},
        {read, 4, "0x20", 1, ""}, // the error message comes from the service

        {read, 4, "", 1, "Error: Missing mem address\n"},
        {read, 4, "here", 1, "Error: Invalid mem address\n"},
        {fill, 4, "0", 1, "Error: Missing len argument\n"},
        {read, 4, "0 0", 1, "Error: Invalid len\n"},
        {read, 4, "0 -4294967292", 1, "Error: Invalid len\n"}, // would be 4 if only 32 bits were read
        {read, 4, "0 0x100000004", 1, "Error: Invalid len\n"},
        {read, 8, "0", 1, "Error: Cannot alloc mem data\n"},
        {write, 2, "0 6 7 7", 1, "Error: Missing 1 data\n"},
        {write, 2, "0 6 7 x 7", 1, "Error: Invalid mem data\n"},
        {read, 4, "0 6", 1, "Error: mem read len 6 not divisible by width (4 byte)\n"},
        {fill, 4, "0 3 7", 1, "Error: mem fill len 3 not divisible by width (4 byte)\n"},
        {read, 2, "0 2", 0, "0000000:0001\n"}, // the commands that failed have changed nothing
    };
    Bench bench("none");
    memory.fill(0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.words);
        Tcl_Obj* const list = Tcl_NewStringObj(c.words, -1);
        Tcl_IncrRefCount(list);
        int count = 0;
        Tcl_Obj** words = nullptr;
        ASSERT_EQ(Tcl_ListObjGetElements(nullptr, list, &count, &words), TCL_OK);
        bench.console.written.clear();
        EXPECT_EQ(tcl_mem_rw_parse(shell::args(words, words + count), c.op, c.width, true, access), c.status);
        EXPECT_EQ(bench.console.written, c.printed);
        Tcl_DecrRefCount(list);
    }
}
