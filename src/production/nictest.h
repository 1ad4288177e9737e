// The tests of a production run: the two tables of tests, the choice of tests for a board, and the function that runs
// them.
#pragma once
#include "shell/tcl.h"
#include <array>
#include <cstdint>
#include <span>

// One test of a table. Its Tcl command returns 0 if the test passed, -1 if it was skipped, and any other number if it
// failed.
struct nictest_entry_t {
    const char* command;
    const char* name;
    uint8_t chips; // the chips for which the test is on by default: see production::chip_bits
    // The diagnostic code of the run if the test fails.
    int code;
};

namespace production {

// One bit for each chip, for the column `chips` of the tables of tests.
namespace chip_bits {
inline constexpr uint8_t NA = 0x01, NB = 0x02; // Nimbra A and B
inline constexpr uint8_t SK = 0x10;            // Skarrow
inline constexpr uint8_t TV = 0x20;            // Tavik
inline constexpr uint8_t QL = 0x40;            // Quillet
inline constexpr uint8_t SK2 = 0x80;           // Skarrow2
inline constexpr uint8_t none = 0, all = NA | NB | SK | TV | QL | SK2;
}

// The table `sysop` has the tests of runs with -sysop, and `nictest` those of all other runs.
enum class test_table { nictest, sysop };

struct test_group {
    const char* heading;
    std::span<const nictest_entry_t> tests;
};

// Returns the groups of a table. The first one is group A.
std::span<const test_group> groups_of(test_table table);

enum class choice : uint8_t { off, on, skip };

// Where a test stands in its table. People write group C, test 3 as "C3".
struct test_place {
    char letter;
    size_t number;
};

// Tests that the production run treats specially, by their places in the table `sysop`. Runs without -sysop use the
// same places, although other tests stand there in the table `nictest`.
namespace sysop_test {
inline constexpr test_place crystal{'A', 4};
inline constexpr test_place plug{'C', 1}, prbs{'C', 2}, socket{'C', 3};
inline constexpr test_place rodod_dma{'D', 2}, dazorez_dma{'D', 3}, firmware_dma{'D', 4};
}

// Which tests are on, off or skipped, by group letter and number. The matrix itself doesn't know which of the two
// tables it is for.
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
    bool skip_common = false; // whether `regtest` and `memtest` get the option -skipCommon
    std::string link_speed;   // for the traffic tests; if it is empty, they use their default
};

struct test_counts {
    unsigned failures = 0, successes = 0, skips = 0;
    unsigned total() const { return failures + successes + skips; }
};

}

// Turns on the default tests for the chip of the selected device. Returns 0 if it succeeds. Otherwise it prints a
// message, and returns -1 if no device is selected, or 1 if the chip is unknown.
int Nictest_init(Tcl_Interp* interp, production::test_table table, production::test_matrix& matrix);

// Sets the tests that TEXT names to VALUE. "A8BC1" names the test A8, all tests of group B, and the test C1. If VALUE
// is `on`, a whole group gets its defaults for the chip instead. Returns 0 if it succeeds. Otherwise it prints a
// message, and returns -1 if no device is selected, or 1 if TEXT is wrong or the chip is unknown.
int nictest_select(Tcl_Interp* interp, production::test_table table, std::string_view text, production::choice value,
                   production::test_matrix& matrix);

// Prints that OPTION is used wrongly, or that there is no such option for the tests.
void nictest_option_error(std::string_view option);

void nictest_clear_all(production::test_matrix& matrix);

// Some tests run on only one or two ports of each board. This function turns them off if the selected device belongs to
// another port. It also turns off the tests that the device's chip can't run.
void nictest_default_select(Tcl_Interp* interp, production::test_matrix& matrix, production::test_table table);

// Whether the chip must be reset after the chosen tests.
bool nictest_need_reset(Tcl_Interp* interp, const production::test_matrix& matrix);

// Runs the tests, and prints a line for each. Returns the diagnostic code of the first failure, or 0.
int nictest_run(Tcl_Interp* interp, const production::test_matrix& matrix, const production::test_settings& settings,
                production::test_counts& counts);
