// The memory test, on faulty and unusual memories that no board of the simulated adapter has.
#include "adapter/chip.h"
#include "bench.h"
#include "production/commands.h"
#include "shell/print.h"
#include <algorithm>
#include <gtest/gtest.h>

namespace {

constexpr uint32_t start = 0x7000000, words = 80, all = ~0u, missing = 0xDEADDEAD;

// Returns the bits that a word keeps.
using width = uint32_t (*)(uint32_t word);

struct memory_case {
    const char* name;
    width keeps;
    const char* layout;     // the words of an entry and its known bits
    const char* result;     // the words that the chip has, or how the error begins
    uint32_t dead_line = 0; // this bit of a word's number is ignored
    uint32_t end = words;   // the words from here on read as 0xDEADDEAD
};

// clang-format off
constexpr memory_case cases[] = {
    {"whole",                     [](uint32_t) { return all; },                       "1 0",    "80"},
    {"narrow",                    [](uint32_t) { return 0x3FFu; },                    "1 0",    "80"},
    {"dead",                      [](uint32_t) { return 0u; },                        "1 0",    "keeps no bit"},
    {"dead word",                 [](uint32_t n) { return n == 79 ? 0 : all; },       "1 0",    "wrote 0x55555555 to 0x700013c"},
    {"stuck bit",                 [](uint32_t n) { return n == 33 ? ~8u : all; },     "1 0",    "wrote 0xaaaaaaaa to 0x7000084"},
    {"short word in each entry",  [](uint32_t n) { return n % 2 ? 1 : all; },         "2 33",   "80"},
    {"the same, not expected",    [](uint32_t n) { return n % 2 ? 1 : all; },         "1 0",    "wrote 0x55555555 to 0x7000004"},
    {"too short in each entry",   [](uint32_t n) { return n % 2 ? 0 : all; },         "2 33",   "wrote 0x55555555 to 0x7000004"},
    {"words missing in each",     [](uint32_t n) { return n % 16 < 11 ? all : 0; },   "16 0",   "80"},
    {"one more missing",          [](uint32_t n) { return n == 26 ? 0 : n % 16 < 11 ? all : 0; }, "16 0", "wrote 0x55555555 to 0x7000068"},
    {"dead line in each entry",   [](uint32_t n) { return n % 4 == 1 ? ~8u : all; },  "16 0",   "a bit is missing"},
    {"dead byte in each entry",   [](uint32_t n) { return n % 4 == 2 ? all >> 8 : all; }, "16 0", "a bit is missing"},
    {"stuck address line",        [](uint32_t) { return all; },                       "1 0",    "wrote 0x00000000 to 0x7000000", 4},
    {"the same, one bit a word",  [](uint32_t) { return 1u; },                        "1 0",    "wrote 0x00000000 to 0x7000000", 32},
    {"ends early",                [](uint32_t) { return all; },                       "1 0",    "60", 0, 60},
    {"not there",                 [](uint32_t) { return all; },                       "1 0",    "0", 0, 0},
};
// clang-format on

}

TEST(March, FindsWhatAMemoryLacksAndPassesWhatItNeedNotHave) {
    Bench bench;
    bench.device();
    Tcl_Interp* const interp = shell::interpreter();
    Tcl_CreateObjCommand(interp, "march", tcl_al_march_cmd, nullptr, nullptr);
    const memory_case* now = nullptr;
    uint32_t cells[words] = {};
    const auto number = [](uint32_t address) { return (address - start) / 4; };
    const auto cell = [&](uint32_t address) -> uint32_t& { return cells[number(address) & ~now->dead_line]; };
    bench.board->inside().registers.claim(
        start, 4 * words, [&](uint32_t address) { return number(address) < now->end ? cell(address) : missing; },
        [&](uint32_t address, uint32_t value) {
            if (number(address) < now->end) cell(address) = value & now->keeps(number(address));
        });

    for (const memory_case& each : cases) {
        now = &each;
        for (uint32_t n = 0; n < words; ++n) cells[n] = n & each.keeps(n);
        const std::vector<uint32_t> before(std::begin(cells), std::end(cells));
        const std::string command = format("march 0x%x %u %s", start, words, each.layout);
        Tcl_Eval(interp, command.c_str());
        EXPECT_TRUE(std::string(Tcl_GetStringResult(interp)).starts_with(each.result))
            << each.name << ": " << Tcl_GetStringResult(interp);
        EXPECT_TRUE(each.dead_line != 0 || std::ranges::equal(before, cells)) << each.name;
    }
}
