// The tests at the end of a board's run: their two tables, which of them are chosen, and the runner.
#pragma once
#include "shell/tcl.h"
#include <array>
#include <cstdint>
#include <span>

// The command answers 0 for passed, -1 for skipped, and anything else for failed.
struct nictest_entry_t {
    const char* command;
    const char* name;
    uint8_t chips; // the test is on by default for these chips: see production::chip_bits
    int code;
};

namespace production {

// The chips, as the tables of tests name them.
namespace chip_bits {
inline constexpr uint8_t NA = 0x01, NB = 0x02; // Nimbra A and B
inline constexpr uint8_t SK = 0x10;            // Skarrow
inline constexpr uint8_t TV = 0x20;            // Tavik
inline constexpr uint8_t QL = 0x40;            // Quillet
inline constexpr uint8_t SK2 = 0x80;           // Skarrow2
inline constexpr uint8_t none = 0, all = NA | NB | SK | TV | QL | SK2;
}

enum class test_table { nictest, sysop };

struct test_group {
    const char* heading;
    std::span<const nictest_entry_t> tests;
};
std::span<const test_group> groups_of(test_table table); // from A on

enum class choice : uint8_t { off, on, skip };

// How people name a test: C3.
struct test_place {
    char letter;
    size_t number;
};

// The places that the run asks about, by the sysop table's tests; it asks the same places of a plain run.
namespace sysop_test {
inline constexpr test_place crystal{'A', 4};
inline constexpr test_place plug{'C', 1}, prbs{'C', 2}, socket{'C', 3};
inline constexpr test_place rodod_dma{'D', 2}, dazorez_dma{'D', 3}, firmware_dma{'D', 4};
}

// What is chosen of each test, whichever table its letter and number will be looked up in.
struct test_matrix {
    static constexpr size_t group_size = 100;
    std::array<std::array<choice, group_size>, 10> groups{};

    choice& at(test_place test) { return groups[static_cast<size_t>(test.letter - 'A')][test.number - 1]; }
    bool is_on(test_place test) const {
        return groups[static_cast<size_t>(test.letter - 'A')][test.number - 1] == choice::on;
    }
};

struct test_settings {
    test_table table;
    bool continue_on_failure = false;
    bool skip_common = false; // of the register and memory tests
    std::string link_speed;   // for the traffic tests; empty: theirs
};

struct test_counts {
    unsigned failures = 0, successes = 0, skips = 0;
    unsigned total() const { return failures + successes + skips; }
};

}

// By the selected device. 0; else with a message: -1 without a device, 1 for an unknown chip or a wrong text.
int Nictest_init(Tcl_Interp* interp, production::test_table table, production::test_matrix& matrix);
int nictest_select(Tcl_Interp* interp, production::test_table table, std::string_view text, production::choice value,
                   production::test_matrix& matrix); // TEXT as in "A8BC1"
void nictest_option_error(std::string_view option);  // it was misused, or the tests have no such option

void nictest_clear_all(production::test_matrix& matrix);
// Takes out what this function of the board leaves to another.
void nictest_default_select(Tcl_Interp* interp, production::test_matrix& matrix, production::test_table table);
bool nictest_none_selected(const production::test_matrix& matrix); // of the sysop table
bool nictest_need_reset(Tcl_Interp* interp, const production::test_matrix& matrix);

// A line for each test. Answers the code of the first one that failed, or 0.
int nictest_run(Tcl_Interp* interp, const production::test_matrix& matrix, const production::test_settings& settings,
                production::test_counts& counts);
