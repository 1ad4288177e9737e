// One board's way through the run: what is known of it, and the steps. A step that wasn't asked for does nothing.
#pragma once
#include "formats/mac_files.h"
#include "production/codes.h"
#include "production/options.h"
#include <functional>

namespace production {

enum class next {
    step,
    verdict, // the remaining steps are left out
    end,     // of the whole run, without a verdict
};

struct board {
    Tcl_Interp* const interp;
    const batch_options_t& options;
    std::vector<uint32_t> devices = options.devices; // those that are still there; empty only with no_device

    uint32_t at = 0;            // the device that the run is at
    int code = 0;               // of the first failure
    uint32_t failed_device = 0; // where that was
    bool nothing_to_do = false; // a promotion found its values there already
    bool four_ports = false;
    bool no_reset = options.no_reset;
    bool tested_dma_of_dazorez = false;
    std::vector<uint32_t> answered;  // the devices whose firmware did so when it was first asked
    std::vector<uint8_t> programmed; // the adapters with a package of this run, and so with its unfinished mark
    words first_only;                // the options that reached no adapter but the first

    words macs; // the primary address of each of the devices, or with a profile the board's first
    std::optional<formats::mac_profile> profile;
    std::string serial_number, deviation;

    // Each notes a failure, and answers what follows it.
    next fail(int failure) { return note(failure, next::verdict); }
    next stop(int failure) { return note(failure, next::end); }
    next fail_or_go_on(int failure) { return note(failure, options.continue_on_failure ? next::step : next::verdict); }

private:
    next note(int failure, next then) {
        if (code == 0) {
            code = failure;
            failed_device = at;
        }
        return then;
    }
};

using step = next(board& board);

// What the board is to get, from files and from the operator.
step load_profile, get_addresses, get_deviation, get_serial_number;
// One-time values, and what lies beside the NVRAM.
step promote_crid, promote_otp, read_otp, check_fru_words, set_fru, set_seeprom, force_gen1, batch_provision_board;
// The NVRAM.
step blank_nvram, program_image, install_package, check_package, check_stride, program_addresses, program_vpd;
step finish_without_vpd, finish_package; // they remove the unfinished mark
// The board as it now is.
step check_configuration, check_lldp, run_tests, check_nvram;

// Runs WORK with each device selected in turn, or the first of each adapter, until it answers other than `step`.
next on_each_device(board& board, const std::function<next(uint32_t number)>& work);
next on_each_adapter(board& board, step* work);

// Whether the selected device's NVRAM has all its items after WRITE, under their old names.
bool keeps_items(const std::function<void()>& write);

uint8_t adapter_of(uint32_t number);
bool is_present(uint32_t number);        // it answers on the bus
bool tells_address(uint32_t number);     // its firmware does: else it is a default, or what it was before
void ask_firmware(board& board);         // of each device, for all that it tells
bool refresh_device(Tcl_Interp* interp); // and all that ::current tells of it

// Both answer whether the firmware has come up again.
bool reset_all(const board& board);
bool restart_firmware(const board& board); // so that it runs what the NVRAM holds

void display_mac_by_profile(Tcl_Interp* interp, const formats::mac_profile& profile);

}
