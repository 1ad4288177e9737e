// The steps that check a board: its versions and options against the file of -cfgchk, its LLDP parameters, and the
// tests.
#include "device/current.h"
#include "device/device.h"
#include "formats/line_files.h"
#include "production/files.h"
#include "production/steps.h"
#include <algorithm>
#include <map>

using namespace production;

namespace {

// The items whose versions are compared. Both the file of -cfgchk and the command `nvm cfgchk` use these names. Each
// item has the diagnostic code for a wrong version.
constexpr std::pair<const char*, int> versioned_items[] = {{"cfw", 331},     {"cfw2", 332}, {"qba", 333},
                                                           {"pciecrc", 334}, {"qcm", 335},  {"iscsi", 336}};

// Returns the present state of the selected device, and not its state when the program started.
um_dev_info_t fresh_info(Tcl_Interp* interp) {
    refresh_device(interp);
    return dg_get_info();
}

// Returns a list of what the file of -cfgchk compares for a device. If a value is misspelt in the file, such as "Gen4",
// the operator sees that it is missing in the list.
std::string what_is_compared(const formats::device_lines& lines) {
    const auto [width, speed] = readdev_get_pcie(lines);
    std::string list;
    const auto add = [&](bool is_given, const std::string& name) {
        if (is_given) list += (list.empty() ? "" : ", ") + name;
    };
    add(!speed.empty(), "PCIe speed " + std::string(speed));
    add(!width.empty(), "width " + std::string(width));
    for (const auto& [item, code] : versioned_items) add(readdev_get_value(lines, item).has_value(), item);
    add(readdev_get_board(lines).has_value(), "BOARD");
    return list.empty() ? "nothing" : list;
}

step_result check_link(board& board, const formats::device_lines& lines) {
    const formats::pcie_link wanted = readdev_get_pcie(lines);
    const um_dev_info_t info = fresh_info(board.interp);
    const auto compare = [&](const char* what, std::string_view should, std::string_view is) {
        if (should.empty() || should == is) return step_result::go_on;
        warn("Warning! DEVICE %u PCIE %s ERROR\n", board.at, what);
        return board.fail_or_go_on(code::pcie_link);
    };
    const step_result then = compare("LANE", wanted.width, info.bus_type);
    return then == step_result::go_on ? compare("SPEED", wanted.speed, info.pcie_speed) : then;
}

step_result check_versions(board& board, const formats::device_lines& lines) {
    for (const auto& [item, code] : versioned_items) {
        const std::optional<std::string_view> wanted = readdev_get_value(lines, item);
        if (!wanted) continue;
        if (!attempt(board.interp, {"nvm", "cfgchk", item})) {
            warn("Failed to use nvm version\n");
            return board.stop(code);
        }
        if (formats::begins_with_value(*wanted, Tcl_GetStringResult(board.interp))) continue;

        warn("  DEVICE %u : %s\n", board.at, batch_err_text(code));
        if (board.fail_or_go_on(code) != step_result::go_on) return step_result::show_result;
    }
    return step_result::go_on;
}

step_result check_options(board& board, const formats::device_lines& lines) {
    const std::optional<std::string_view> name = readdev_get_board(lines);
    if (!name) return step_result::go_on;

    words command = split_words(*name);
    command.insert(command.begin(), {"nvm", "chk"});
    return attempt(board.interp, command) ? step_result::go_on : board.fail_or_go_on(code::configuration);
}

step_result check_lldp_of_device(board& board) {
    tell(colour::plain, "Running: %s on dev %u\n", "lldp_chk -debug", board.at);
    if (!evaluate(board.interp, {"lldp_chk", "-debug"})) {
        warn("lldp_chk cmd failed:\n%s\n", error_trail(board.interp));
        return board.fail_or_go_on(code::lldp);
    }
    const int answer = integer_result(board.interp).value_or(1);
    if (answer > 0) {
        warn("lldp_chk returns error: %s\n", Tcl_GetStringResult(board.interp));
        return board.fail_or_go_on(code::lldp);
    }
    tell(colour::plain, answer == 0 ? "lldp_chk passed.\n" : "lldp_chk skipped\n");
    return step_result::go_on;
}

// Resets the board after the tests. If that fails, the run goes on, but the board fails, because nobody knows whether
// it would start again.
void reset_after_tests(board& board, const char* failure) {
    if (reset_all(board)) return;
    say("%s\n", failure);
    board.fail(code::fastboot);
}

// One iteration of the tests, on all devices.
class test_round {
public:
    test_round(production::board& tested, uint64_t number) : board(tested), iteration(number) {}

    step_result run() {
        if (!options.device_given)
            msg_printf(no_colour, print_inform, "Run tests on devices %d to %zu\n", 1, br_devices().size());
        for (const auto work : {&test_round::test, &test_round::compare_speed, &test_round::refresh}) {
            const step_result then = on_each_device(board, [&](auto&) { return (this->*work)(); });
            if (then != step_result::go_on) return then;
        }
        if (options.wants_tests() && counts.empty()) {
            warn("Nothing was tested, because none of the devices is a port.\n");
            return board.fail(code::selection);
        }
        print_summary();
        if (options.wants_tests()) warn_if_untested();
        return step_result::go_on;
    }

    bool needs_reset() const { return nictest_need_reset(interp, chosen); }

private:
    // Whether the selected device is the first PCI function of its port. Further functions of a port aren't tested,
    // because they have no hardware of their own.
    bool is_port() const {
        const uint32_t function = current_number(interp, "FUNC"), port = current_number(interp, "PORT_ID");
        if (function != port) {
            say("Unexpected PCIE function (%u) mapping to physical port(%u).\n", function, port);
            return false;
        }
        if (static_cast<int>(function) < get_port_max(interp)) return true;
        tell(colour::plain, "Skip device %u as it's an NPAR function.\n", board.at);
        return false;
    }

    // Skips the tests of the external cable for the second of two copper ports of one adapter. One cable joins both
    // ports, so the tests of the first port have tested it.
    void spare_cable() {
        if (options.mode != run_mode::sysop) return;
        const bool is_partner =
            board.at % 2 == 0 && previous_copper == board.at - 1 && adapter_of(board.at - 1) == adapter_of(board.at);
        const bool copper = shell::get(interp, "::current", "PHY_TYPE") == "COPPER";
        for (const test_place test : {sysop_test::plug, sysop_test::socket}) {
            if (is_partner && chosen.is_on(test)) chosen.at(test) = choice::skip;
            if (copper && chosen.is_on(test)) previous_copper = board.at;
        }
    }

    static bool may_change_speed(const test_matrix& tests) {
        using namespace sysop_test;
        return std::ranges::any_of(std::array{plug, prbs, socket, rodod_dma, dazorez_dma, firmware_dma},
                                   [&](test_place test) { return tests.is_on(test); });
    }

    step_result test() {
        if (get_port_max(interp) == 0) { // without ports, the board would pass without a test
            warn("Device %u has no ports.\n", board.at);
            return board.fail(code::selection);
        }
        if (!is_port()) return step_result::go_on;
        tell(colour::plain, "\nTest is running iteration %s on device %u\n", std::to_string(iteration).c_str(),
             board.at);

        if (!choose_tests(interp, options, chosen)) return board.fail(code::selection);
        spare_cable();
        if (board.nothing_to_do && (is_chip_tavik(interp) || is_chip_skarrow2(interp))) nictest_clear_all(chosen);
        board.tested_dma_of_dazorez |= chosen.is_on(sysop_test::dazorez_dma);

        test_matrix tests = chosen;
        nictest_default_select(interp, tests, options.table);
        if (is_first_port_func(interp)) msg_printf(no_colour, print_inform, "Run tests on primary device\n");
        if (may_change_speed(tests)) speeds[board.at] = fresh_info(interp).pcie_speed;

        const int failure = nictest_run(interp, tests, {options.table, options.continue_on_failure}, counts[board.at]);
        if (failure != 0 && board.fail_or_go_on(failure) != step_result::go_on) return step_result::show_result;

        if (!nictest_need_reset(interp, tests)) return step_result::go_on;
        reset_after_tests(board, "reset all failed");
        const bool slow_phy = is_chip_skarrow(interp) && shell::get(interp, "::current", "PHY_TYPE") != "SERDES";
        if (slow_phy) evaluate(interp, {"delay", "ms", "10000"});
        return step_result::go_on;
    }

    step_result compare_speed() {
        if (!speeds.contains(board.at)) return step_result::go_on;
        const std::string before = speeds[board.at], after = fresh_info(interp).pcie_speed;
        if (after == before) return step_result::go_on;

        warn("Warning! DEVICE %u PCIE SPEED ERROR (Before test:%s, After test:%s)\n", board.at, before.c_str(),
             after.c_str());
        return board.fail_or_go_on(code::pcie_link);
    }

    step_result refresh() {
        const bool has_new_firmware = !options.image.empty() || !options.package.empty();
        if (has_new_firmware && !board.no_reset && is_port() && !refresh_device(interp)) say("Device refresh failed\n");
        return step_result::go_on;
    }

    void print_summary() const {
        tell(colour::plain, "Nictest summary:\n");
        for (const auto& [number, count] : counts) {
            tell(count.failures ? colour::error : colour::plain,
                 "Nictest on device %u completed (with %u failures out of %u tests)\n", number, count.failures,
                 count.total());
        }
    }

    // Warns of adapters on which no test ran. Such a board passes, whatever its state.
    void warn_if_untested() const {
        std::map<uint8_t, unsigned> tests_run; // by adapter, because some tests run only on its first port
        for (const auto& [number, count] : counts) tests_run[adapter_of(number)] += count.total() - count.skips;

        std::string untested;
        for (const auto& [number, count] : counts) {
            if (tests_run[adapter_of(number)] == 0) untested += format(" %u", number);
        }
        if (untested.empty()) return;

        warn("Warning! No test ran on device%s: the result doesn't say that the board works.\n", untested.c_str());
        if (options.table == test_table::nictest && options.test_edits.empty())
            warn("To test this chip, use -sysop, or choose tests with -T.\n");
    }

    production::board& board;
    const uint64_t iteration;
    Tcl_Interp* const interp = board.interp;
    const batch_options_t& options = board.options;

    test_matrix chosen;
    std::optional<uint32_t> previous_copper;
    std::map<uint32_t, test_counts> counts; // by device
    std::map<uint32_t, std::string> speeds; // of each device's PCIe link before the tests
};

}

step_result production::check_configuration(board& board) {
    const std::string& name = board.options.cfgchk_file;
    if (name.empty()) return step_result::go_on;
    if (dg_get_no_pci_mode()) return board.fail(code::no_device);

    std::string text;
    const auto is_described = [&](uint32_t number) { return !formats::lines_of_device(text, number).empty(); };
    if (!read_text_file(name, text) || std::ranges::none_of(board.devices, is_described)) {
        warn("Error! %s is an invalid cfgchk file.\n", name.c_str());
        return board.fail_or_go_on(code::bad_input_file);
    }
    for (const uint32_t number : board.devices) {
        tell(colour::plain, "Compared for device %u: %s\n", number,
             what_is_compared(formats::lines_of_device(text, number)).c_str());
    }

    for (const auto check : {check_link, check_versions, check_options}) {
        const step_result then =
            on_each_device(board, [&](auto&) { return check(board, formats::lines_of_device(text, board.at)); });
        if (then != step_result::go_on) return then;
    }
    return step_result::go_on;
}

step_result production::check_lldp(board& board) {
    return board.options.lldp_check ? on_each_device(board, check_lldp_of_device) : step_result::go_on;
}

step_result production::run_tests(board& board) {
    const batch_options_t& options = board.options;
    if (options.mode == run_mode::no_pci || !options.fru.empty()) return step_result::go_on;
    if (dg_get_no_pci_mode()) return board.fail(code::no_device);

    // With -sysop and -noreset, the tool hasn't read the board's configuration yet. Without the configuration, the tool
    // would take the third and the fourth port for further functions of other ports, and skip them.
    if (can_skip_chip_reset(board.interp)) ask_firmware(board);

    bool needs_reset = false;
    for (uint64_t iteration = 1; options.iterations == 0 || iteration <= options.iterations; ++iteration) {
        test_round round(board, iteration);
        if (const step_result then = round.run(); then != step_result::go_on) return then;
        needs_reset = round.needs_reset();
    }
    if (needs_reset) reset_after_tests(board, "Reset All failed");
    return step_result::go_on;
}
