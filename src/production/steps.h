// The steps of a production run, and what the run knows of the board that it works on. A step does nothing if the
// command line doesn't ask for its work.
#pragma once
#include "formats/mac_files.h"
#include "production/codes.h"
#include "production/options.h"
#include <functional>

namespace production {

// What a step returns: how the run goes on after it.
enum class step_result {
    go_on,       // the run goes on with the next step
    show_result, // the remaining steps are left out, and the result is printed
    end_run,     // the run ends immediately, and no result is printed
};

struct board {
    Tcl_Interp* const interp;
    const batch_options_t& options;
    // The devices that are still present. The list is empty only if options.no_device is set.
    std::vector<uint32_t> devices = options.devices;

    uint32_t at = 0;            // the device that the run is working on
    int code = 0;               // the diagnostic code of the first failure, or 0
    uint32_t failed_device = 0; // the device on which the first failure happened
    bool nothing_to_do = false; // whether a promotion found that the board already had the values
    bool four_ports = false;
    bool no_reset = options.no_reset;
    bool tested_dma_of_dazorez = false;
    std::vector<uint32_t> answered; // the devices whose firmware has responded
    // The adapters that this run has written a package to, and that still have its unfinished mark.
    std::vector<uint8_t> programmed;
    words first_only; // the options that were applied only to the first adapter

    words macs; // the primary MAC address of each device; with a profile, only the board's first address
    std::optional<formats::mac_profile> profile;
    std::string serial_number, deviation;

    // These functions record a failure, and return how the run goes on after it.
    step_result fail(int failure) { return note(failure, step_result::show_result); }
    step_result stop(int failure) { return note(failure, step_result::end_run); }
    step_result fail_or_go_on(int failure) {
        return note(failure, options.continue_on_failure ? step_result::go_on : step_result::show_result);
    }

private:
    step_result note(int failure, step_result then) {
        if (code == 0) {
            code = failure;
            failed_device = at;
        }
        return then;
    }
};

using step = step_result(board& board);

// These steps find out which addresses, deviation string and serial number will be written to the board. They read them
// from files, or ask the operator.
step load_profile, get_addresses, get_deviation, get_serial_number;

// These steps read or write the one-time-programmable values, the FRU and the SEEPROM, set the PCIe link to Gen1, and
// install the board's certificate.
step promote_crid, promote_otp, read_otp, check_fru_words, set_fru, set_seeprom, force_gen1, batch_provision_board;

// These steps write or check the NVRAM. check_stride only checks the first address that the board will get.
step blank_nvram, program_image, install_package, check_package, check_stride, program_addresses, program_vpd;

// These two steps remove the unfinished mark, which says that the programming of the board isn't finished: see
// nvram/package.h.
step finish_without_vpd, finish_package;

// These steps check and test the board in its present state.
step check_configuration, check_lldp, run_tests, check_nvram;

// `on_each_device` runs WORK for each device of the run, and `on_each_adapter` for one device of each adapter. Before
// each call, that device is selected, and BOARD.at is its number. Both functions stop as soon as WORK returns anything
// but `go_on`.
step_result on_each_device(board& board, const std::function<step>& work);
step_result on_each_adapter(board& board, step* work);

// Runs WRITE, which changes items of the selected device's NVRAM. Returns whether all items are still there and
// undamaged. If not, prints what is wrong.
bool keeps_items(const std::function<void()>& write);

// Returns the number of the adapter that the device NUMBER belongs to.
uint8_t adapter_of(uint32_t number);
bool is_present(uint32_t number); // whether the device responds on the PCI bus

// Whether the firmware has reported the device's MAC address. If it hasn't, the tool knows only a default address or an
// old one.
bool tells_address(uint32_t number);

// Asks the firmware of each device for all that it reports, and notes in BOARD which devices have responded.
void ask_firmware(board& board);

// Reads the selected device again, and sets the Tcl array ::current from it.
bool refresh_device(Tcl_Interp* interp);

// Runs the command `reset all`, and restarts the firmware. Returns whether the firmware runs again.
bool reset_all(const board& board);

// Restarts the firmware, so that it uses what is now in the NVRAM. Returns whether the firmware runs again.
bool restart_firmware(const board& board);

// Prints the MAC addresses that the profile has set, as they are stored on the board.
void display_mac_by_profile(Tcl_Interp* interp, const formats::mac_profile& profile);

}
