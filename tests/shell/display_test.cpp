#include "fake_host.h"
#include "formats/bytes.h"
#include "shell/display.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

using dwords = std::vector<uint32_t>;

TEST(Display, Dwords) {
    constexpr uint32_t bad = 0xDEADDEAD;
    const struct {
        const char* what;
        dwords values;
        uint64_t address;
        std::optional<uint32_t> collapse;
        const char* text;
    } cases[] = {
        {"nothing", {}, 0x1000, {}, "\n"},
        {"starts inside a line", {1, 2, 3}, 0x1008, {}, "0001000:........ ........ 00000001 00000002 00000003\n"},
        {"ends at the line's boundary",
         {1, 2, 3},
         0x1018,
         {},
         "0001000:........ ........ ........ ........ ........ ........ 00000001 00000002\n"
         "0001020:00000003\n"},
        {"upper digits on their own line",
         {1, 2, 3, 4, 5},
         0xC1000010,
         {},
         "c1000000:\n"
         "+000010:........ ........ ........ ........ 00000001 00000002 00000003 00000004\n"
         "+000020:00000005\n"},
        {"a run is one marker, part of a line is none", dwords(8 * 4, bad), 0x1004, bad,
         ".......:*** 0xdeaddead... ***\n"},
        {"each run has its marker",
         {bad, 1, bad, bad, bad, bad, bad, bad, bad, bad, 2, bad},
         0x18,
         bad,
         "0000000:........ ........ ........ ........ ........ ........ deaddead 00000001\n"
         ".......:*** 0xdeaddead... ***\n"
         "0000040:00000002 deaddead\n"},
        {"not asked to collapse", {bad}, 0, {}, "0000000:deaddead\n"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(disp_32bit_array(test.values, test.address, test.collapse), test.text) << test.what;
    }
}

TEST(Display, WordsAndQwordsCountValues) {
    EXPECT_EQ(disp_16bit_array(std::vector<uint16_t>{0x12, 0xABCD, 3}, 0x106),
              "0000100:.... .... .... .... .... .... 0012 abcd\n"
              "0000108:0003\n");
    EXPECT_EQ(disp_64bit_array(std::vector<uint64_t>{0x1122334455667788, 1}, 0x103),
              "0000100:........ ........ ........ ........ ........ ........ 55667788-11223344\n"
              "0000104:00000001-00000000\n");
}

TEST(Display, BytesWithTheirCharacters) {
    const struct {
        const char* what;
        std::string bytes;
        uint64_t address;
        std::string text;
    } cases[] = {
        {"nothing", "", 0x10, ""},
        {"a short line", "AB%", 0x10, "00000010: 41 42 25" + std::string(44, ' ') + "AB%\n"},
        {"no value touches a filler", "\x01Z", 0x12345678F,
         "23456780: .. .. .. ..  .. .. .. ..  .. .. .. ..  .. .. .. 01                 .\n"
         "23456790: 5a" +
             std::string(50, ' ') + "Z\n"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(disp_8bit_array(formats::bytes_in(test.bytes), test.address), test.text) << test.what;
    }
}

TEST(Display, ColourChangesReachTheConsoleOnce) {
    FakeHost host;
    for (const uint8_t colour : std::initializer_list<uint8_t>{3, 3, 1}) dg_os_set_color(colour);
    dg_os_reset_color();
    dg_os_reset_color();
    EXPECT_EQ(host.console.colours, (std::vector{3, 4, -1})); // the tool's colour 1 is red, which is 4 on the console
}

}
