// Carries out a production run: the order of its steps, the result, and the change from one board to the next.
#include "production/batch.h"
#include "chip/chip_id.h"
#include "chip/firmware/manuf.h"
#include "chip/firmware/requests.h"
#include "device/commands.h"
#include "device/commands/device_cmd.h"
#include "device/current.h"
#include "device/device.h"
#include "device/env.h"
#include "device/selection.h"
#include "formats/pci_cfg.h"
#include "host/console.h"
#include "production/steps.h"
#include "shell/interp.h"
#include "shell/small_commands.h"
#include "shell/yield.h"
#include <algorithm>

using namespace production;

namespace {

// clang-format off
constexpr step* steps[] = {
    check_fru_words, load_profile,
    promote_crid, promote_otp, read_otp,
    get_addresses, check_stride, get_deviation, get_serial_number,
    blank_nvram, set_fru, set_seeprom, force_gen1,
    program_image, install_package, check_package,
    program_addresses, finish_without_vpd, batch_provision_board,
    check_configuration, program_vpd, finish_package, check_lldp,
    run_tests, check_nvram,
};
// clang-format on

// Passes the whole command line to the script that reprograms boards.
int batch_run_bwr(Tcl_Interp* interp, words command) {
    shell::set(interp, "::sys", "NO_CHIP_RESET", "0");
    command[0] = "tdwxbwr";
    std::string line;
    for (const std::string& word : command) line += word + " ";
    say("cmd: %s\n", line.c_str());
    // The script doesn't get -bus and its value, because the adapters were chosen when the program started.
    if (const auto bus = std::ranges::find(command, "-bus"); command.end() - bus >= 2) command.erase(bus, bus + 2);
    const host::hold_ctrl_c whole_run;
    return attempt(interp, command) ? integer_result(interp).value_or(code::bad_option) : code::bad_option;
}

bool has_conflict(const batch_options_t& options) {
    if (options.auto_mac && (options.profile_index || !options.profile_file.empty())) {
        warn("\nWarning: Only one of the -mac_prof and -autom can be specified.\n");
        return true;
    }
    if (options.mac_sources > 1) warn("\nWarning: Only one of the -fmac, -m, and -mac can be specified.\n");
    return options.mac_sources > 1;
}

// Without PCI, the tool is mostly started for its prompt. Then the run prints nothing about the board.
bool shows_board(const batch_options_t& options) {
    return options.mode != run_mode::no_pci || !options.cfgchk_file.empty();
}

void print_line(const batch_options_t& options) {
    std::string line = "Command argument:\n";
    for (const std::string& word : options.line) line += word + " ";
    shell::print(line + "\n\n");
}

void list_devices(const board& board, bool firmware_answers, uint32_t colour) {
    disp_devices();
    for (const uint32_t number : board.devices) {
        if (const pci_dev_info_t* const device = dg_dev_info_by_idx(number))
            disp_dev_line(*device, firmware_answers, colour);
    }
}

bool select_first_device(const board& board) {
    return !board.options.no_device && do_select_device(board.interp, board.devices.front()) == 0;
}

bool is_of_run(const board& board, const platform::Location& at) {
    return std::ranges::any_of(
        board.devices, [&](uint32_t number) { return dg_dev_info_by_idx(number)->pci_info.location.shares_bus(at); });
}

// Returns a port of the run's boards that is hidden because its set-up failed, or null. The run doesn't test such a
// port, so the board would pass without it. If -dev names the devices, that is allowed.
const pci_dev_info_t* find_dead_port(const board& board) {
    if (board.options.device_given) return nullptr;
    const auto found = std::ranges::find_if(br_devices(), [&](const pci_dev_info_t* device) {
        return device->hidden && is_of_run(board, device->pci_info.location);
    });
    return found == br_devices().end() ? nullptr : *found;
}

step_result meet_board(board& board) {
    const batch_options_t& options = board.options;
    if (options.mode != run_mode::no_pci) print_line(options);

    if (dg_current() && dg_current()->hidden) select_first_device(board); // a hidden device can't be asked
    chip::fw_version version;
    const bool asks = dg_current() && !can_skip_chip_reset(board.interp);
    const bool answered = asks && fw_get_hwrm_version(*device::selected(), version) == chip::ok;
    if (asks) ask_firmware(board); // also if the first adapter doesn't respond: others may
    if (shows_board(options)) {
        tcl_al_show_banner();
        select_first_device(board);
        list_devices(board, answered, no_colour);
    }
    if (options.no_device) return board.fail(code::pcie_link);
    if (dg_get_no_pci_mode()) return step_result::go_on;
    if (const pci_dev_info_t* const port = find_dead_port(board)) {
        board.at = port->idx + 1;
        warn("Device %u is not configured. The board can't be tested without it. Switch the computer off and on, and "
             "run the same command again. Don't leave the device out with -dev: the board can then pass although "
             "device %u doesn't work.\n",
             board.at, board.at);
        return board.fail(code::no_device);
    }

    if (!attempt(board.interp, {"is_4port_mode"})) {
        say("Can not check if 4 port mode \n");
        return board.stop(code::selection);
    }
    board.four_ports = integer_result(board.interp).value_or(0) != 0;
    return step_result::go_on;
}

// Checks that all devices still respond. Without this check, a board would pass even if a device was pulled out or has
// stopped during the last tests, and the result would lack that device's MAC address.
step_result check_presence(board& board) {
    for (const uint32_t number : board.devices) {
        board.at = number;
        if (!is_present(number)) return board.fail(code::no_device);
        if (!std::ranges::count(board.answered, number)) continue;

        lm_read_dev_info(*dg_dev_info_by_idx(number)->device);
        if (tells_address(number)) continue;
        warn("The firmware of device %u has stopped responding.\n", number);
        return board.fail(code::fastboot);
    }
    return step_result::show_result;
}

// Runs all steps. Before each step, the first device is selected again, because the step before it may have selected
// another device.
step_result take_steps(board& board) {
    for (step* const take : steps) {
        board.at = board.devices.front();
        if (!dg_get_no_pci_mode() && dg_current() != dg_dev_info_by_idx(board.devices.front()) &&
            !select_first_device(board))
            return board.fail(code::selection);
        if (const step_result then = take(board); then != step_result::go_on) return then;
    }
    return check_presence(board);
}

step_result check_firmware_status(board& board) {
    constexpr int healthy = 0x8000;
    if (!is_chip_quillet(board.interp)) return step_result::go_on;

    const bool read = attempt(board.interp, {"bar", "0", "read", "0x520", "4"});
    const int status = read ? integer_result(board.interp).value_or(0) : 0;
    tell(colour::plain, "Firmware Status: 0x%x\n", status);
    if (status == healthy) return step_result::go_on;
    warn("The firmware of device %u has crashed.\n", board.at);
    return board.fail(code::firmware_crash);
}

// The run prints only one result for all its adapters. So this function also prints which device has failed, and which
// options were applied only to the first adapter.
void print_notes_on_adapters(const board& board) {
    std::string others;
    for (size_t i = 1; i < board.devices.size(); ++i) {
        if (adapter_of(board.devices[i]) != adapter_of(board.devices[0])) others += format(" %u", board.devices[i]);
    }
    if (others.empty()) return;

    if (board.code != 0) warn("Device %u has failed.\n", board.failed_device);
    for (const std::string& option : board.first_only)
        warn("Warning! %s was applied only to the first adapter, and not to device%s.\n", option.c_str(),
             others.c_str());
}

// Repeats the cautions about the chips. The tool has already printed them at its start, before the log file was open.
void repeat_cautions(const board& board) {
    for (const uint32_t number : board.devices) {
        const pci_dev_info_t* const device = dg_dev_info_by_idx(number);
        const std::string caution = device ? chip::caution_about(*device->device) : "";
        if (!caution.empty()) warn("Device %u: %s", number, caution.c_str());
    }
}

void print_verdict(board& board) {
    Tcl_Interp* const interp = board.interp;
    const bool selected = !dg_get_no_pci_mode() && select_first_device(board);
    if (board.options.mode == run_mode::sysop && board.code == 0) {
        list_devices(board, true, colour::success);
        if (board.profile) display_mac_by_profile(interp, *board.profile);
        check_presence(board); // again, because the adapter may have gone while these lists were printed
    }

    print_notes_on_adapters(board);
    if (board.code == 0) repeat_cautions(board);
    tell(colour::plain, "Total summary:\n");
    if (board.tested_dma_of_dazorez) {
        on_each_adapter(board, check_firmware_status);
        select_first_device(board);
    }
    if (board.code != 0) {
        warn("Result = FAIL\nErrorcode = %d\nErrorDescription = %s\n", board.code, batch_err_text(board.code));
        const bool is_spared = board.no_reset && is_chip_tavik(interp); // -noreset also prevents this restart
        if (selected && !is_spared && is_present(board.devices.front())) restart_firmware(board);
    } else if (board.nothing_to_do) {
        warn("Result = SKIP\n");
    } else {
        tell(colour::success, "Result = PASS\n");
    }

    say("SN = %s\nVB = %s\n", board.serial_number.c_str(), board.deviation.c_str());
    for (const pci_dev_info_t* const device : br_devices()) {
        um_dev_info_t info;
        if (board.no_reset || device->hidden || !dg_get_dev_info(*device, info)) continue;
        const uint32_t number = device->idx + 1;
        say("MAC%u = %12s\n", device->idx, is_present(number) && tells_address(number) ? info.mac.c_str() : "");
    }
}

// Prints the diagnostic code of a run that ends without a result. The exit status isn't enough, because it can't hold
// every code.
int stopped(int code) {
    warn("Stopped with error %d: %s\n", code, batch_err_text(code));
    return code;
}

// Carries out the run for one board. Returns false if the run must end, and no other board may follow.
bool produce(board& board) {
    const std::string& log = board.options.log_file;
    if (!log.empty()) evaluate(board.interp, {"log", "open", log});

    step_result then = meet_board(board);
    if (then == step_result::go_on) then = take_steps(board);
    if (then == step_result::show_result && shows_board(board.options)) {
        print_verdict(board);
    } else if (board.code != 0) {
        stopped(board.code);
    }

    if (!log.empty()) evaluate(board.interp, {"log", "close"});
    return then == step_result::show_result;
}

// Waits until the operator has swapped the board. Returns false if the operator types "exit". Only an empty line starts
// the next board, because neither a stray key nor a late answer of a program may program the same board again.
bool operator_brings_next_board() {
    constexpr size_t longest = 99;
    for (;;) {
        drop_typed_keys();
        tell(colour::progress, "\nPlease hit 'enter' key to program after the next DUT is swapped-in, \n"
                               "or type \"exit\" to stop and exit.\n");
        const std::string entry = read_entry(longest).value_or("exit");
        if (formats::same_letters(formats::trimmed(entry), "exit")) return false;
        if (entry.empty()) return true;
    }
}

// Whether the host has assigned PCI addresses to the device. The tool writes these addresses into the next board too.
// If they are missing, the run must end, because all boards that follow would fail.
bool has_addresses(const pci_dev_info_t& device) {
    const auto& bars = device.pci_info.bar;
    for (uint32_t i = 0; i < pci_cfg::bar_count; ++i) {
        if (pci_cfg::bar_address(bars[2 * i], bars[2 * i + 1]) == 0) return false;
    }
    return true;
}

step_result restore_adapter(board& board) {
    dg_current()->device->grc_base = 0; // forgets where the old chip had its window of registers
    if (!evaluate(board.interp, {"pci", "init"})) return step_result::end_run;
    dg_refresh_cur_dev(); // how to wait for the firmware depends on the chip
    return step_result::go_on;
}

// Waits for the firmware, but doesn't check that it has started. If it hasn't, a later step reports that.
step_result await_firmware(board& board) {
    evaluate(board.interp, {"_reset::await_firmware"});
    return step_result::go_on;
}

// Forgets all that is known of the previous board, except the list of devices. Returns false if the next board doesn't
// have the same devices.
bool set_devices_up_anew(const board& next_board) {
    const auto count = [&](const std::vector<pci_dev_rec_t>& functions) {
        return std::ranges::count_if(
            functions, [&](const pci_dev_rec_t& function) { return is_of_run(next_board, function.location); });
    };
    constexpr uint16_t switch_none_on = 0;
    bool same = count(os_if_pci_scan(switch_none_on)) == count(dg_pci_list(false));
    for (pci_dev_info_t* const device : br_devices()) {
        if (!is_of_run(next_board, device->pci_info.location)) continue;
        const bool was_hidden = device->hidden;
        device::set_up_anew(*device);
        // The run ends if a port is hidden on only one of the two boards. There is one exception: if the port worked on
        // the first board of the run, and -dev isn't given, the run goes on, because find_dead_port fails each board on
        // which this port is hidden.
        const bool is_tested = std::ranges::count(next_board.devices, device->idx + 1) != 0;
        same &= device->hidden == was_hidden || (is_tested && !next_board.options.device_given);
    }
    return same;
}

// Prepares the next board, which has no PCI addresses yet, and whose firmware is still starting. Returns false if the
// run can't go on with this board.
bool power_next_board_up(Tcl_Interp* interp, const batch_options_t& options) {
    constexpr uint32_t longest_ms = 10'000, step_ms = 10;
    board next_board = {interp, options};
    for (uint32_t ms = 0; ms < longest_ms && !std::ranges::all_of(next_board.devices, is_present); ms += step_ms)
        dg_delay_ms_yield(step_ms);

    const bool can_restore = std::ranges::all_of(br_devices(), [&](const pci_dev_info_t* device) {
        return has_addresses(*device) || !is_of_run(next_board, device->pci_info.location);
    });
    if (next_board.devices.empty() || !can_restore ||
        on_each_adapter(next_board, restore_adapter) != step_result::go_on) {
        say("\nError: not able to restore the pci config space. %s\n", shell::error_text(interp).c_str());
        return false;
    }

    on_each_adapter(next_board, await_firmware);
    return set_devices_up_anew(next_board);
}

// If the command is repeated for a later board of a series, the address after -mac is still the one of the first board.
void remind_of_address(const batch_options_t& options) {
    if (!options.mac.empty()) warn("Before you run this command again, write the address of this board after -mac.\n");
}

int produce_boards(Tcl_Interp* interp, const batch_options_t& options) {
    for (std::string given_mac = options.mac;; given_mac.clear()) { // -mac is only for the first board
        board board = {interp, options};
        if (dg_get_no_pci_mode()) board.devices = {1}; // the board on the debug UART
        if (!given_mac.empty()) board.macs = {given_mac};

        const bool swaps = options.mode == run_mode::sysop && !options.no_swap;
        const bool has_result = produce(board);
        if (board.code != 0 && given_mac.empty()) remind_of_address(options);
        if (!has_result || !swaps) return board.code;
        evaluate(interp, {"_ts::end"}); // while this board is still in the slot
        if (!operator_brings_next_board()) return board.code;
        os_if_unload_drv(); // also clears the screen, so that the last board's PASS doesn't stand above a new error

        if (power_next_board_up(interp, options)) continue;
        warn("\nThe run can't go on with this board. If it has other devices than the first board, start the computer "
             "and the tool again for it.\n");
        remind_of_address(options);
        return stopped(code::next_board);
    }
}

}

batch_result start_batch_mode(Tcl_Interp* interp, std::span<char* const> line) {
    if (reprog_mode) return {batch_run_bwr(interp, {line.begin(), line.end()})};

    batch_options_t options;
    if (const std::optional<int> end = read_options(interp, line, options)) return {*end, options.stay};

    shell::set(interp, "::sys", "NO_CHIP_RESET", options.no_reset ? "1" : "0");
    return {has_conflict(options) ? stopped(code::two_mac_methods) : produce_boards(interp, options), options.stay};
}
