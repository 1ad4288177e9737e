// The production tool's command line, or the parameter file that stands for it.
#pragma once
#include "production/console.h"
#include "production/nictest.h"

namespace production {

enum class run_mode { batch, no_pci, sysop };

// A "-t" or "-T" with its text, or without one "-none".
struct test_edit {
    choice value;
    std::optional<std::string> text;
};

}

struct batch_options_t {
    production::words line; // as it was typed, from the program's name on
    size_t word_count = 0;  // of the line, with a parameter file's words in its place
    production::run_mode mode = production::run_mode::batch;
    bool stay = false;      // at the prompt, after the run
    bool no_device = false; // none that the tests know
    std::string log_file;

    std::vector<uint32_t> devices; // by number, in ascending order
    bool device_given = false;
    bool continue_on_failure = false, no_swap = false, no_reset = false;

    uint32_t iterations = 1; // 0: without end
    production::test_table table = production::test_table::nictest;
    std::vector<production::test_edit> test_edits;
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
    production::words fru, seeprom;                     // the operation and its files
    bool provision = false, provision_for_production = false;
    std::string cert_tool; // empty: the scripts' own
};

namespace production {

// Nothing when the run may begin; else the program's exit code, and why has been said.
std::optional<int> read_options(Tcl_Interp* interp, std::span<char* const> line, batch_options_t& options);

// The tests that the options choose on the selected device; false with a message.
bool choose_tests(Tcl_Interp* interp, const batch_options_t& options, test_matrix& matrix);

}

void batch_usage(std::string_view warning);
