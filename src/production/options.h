// The options of a production run, from the command line or from a parameter file (@FILE).
#pragma once
#include "production/console.h"
#include "production/nictest.h"

namespace production {

enum class run_mode { batch, no_pci, sysop };

// One option that changes the choice of tests: "-t" or "-T" with its text, or "-none", which has no text.
struct test_edit {
    choice value;
    std::optional<std::string> text;
};

struct batch_options_t {
    // The command line, from the program's name on. The arguments of a parameter file take the place of "@FILE".
    words line;
    size_t word_count = 0; // the length of LINE without -bus and its value, because -bus is always allowed
    run_mode mode = run_mode::batch;
    bool stay = false;      // whether the tool shows its prompt after the run
    bool no_device = false; // set if no device can be used, or if the tests don't know the chip
    std::string log_file;

    std::vector<uint32_t> devices; // the numbers of the devices to test, in ascending order
    bool device_given = false;
    bool continue_on_failure = false, no_swap = false, no_reset = false;

    uint32_t iterations = 1; // how often the tests are repeated; 0: without end
    test_table table = test_table::nictest;
    std::vector<test_edit> test_edits;
    bool no_tests = false;
    bool wants_tests() const { return test_edits.empty() || test_edits.back().text; }

    unsigned mac_sources = 0;
    std::string mac, mac_file, profile_file;
    std::optional<uint32_t> profile_index, stride;
    bool auto_mac = false;

    std::string image, second_image, package, cfgchk_file;
    bool id_check = true, gen1 = false, blank = false, lldp_check = false;

    std::optional<int> serial_format; // 1 to 4
    std::string serial_file, devnrev_file;
    bool vpd = false, devnrev = false;

    bool promote = false, get_otp = false;
    std::optional<std::array<uint32_t, 3>> promote_otp; // CRID, SRT and CRT revision
    words fru, seeprom;                                 // each has the name of an operation, and then its files
    bool provision = false, provision_for_production = false;
    std::string cert_tool; // if it is empty, the scripts use their default tool
};

// Reads the command line into OPTIONS. Returns nothing if the run may begin. Otherwise the reason has been printed, and
// the returned number is the program's exit code.
std::optional<int> read_options(Tcl_Interp* interp, std::span<char* const> line, batch_options_t& options);

// Fills MATRIX with the tests that the options choose for the selected device. Returns false after a message if that
// fails.
bool choose_tests(Tcl_Interp* interp, const batch_options_t& options, test_matrix& matrix);

}

// Prints WARNING, and then all options of the production run.
void batch_usage(std::string_view warning);
