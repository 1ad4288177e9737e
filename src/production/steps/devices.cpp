// Runs a step on each device or each adapter of a production run, and resets the adapters.
#include "chip/firmware/manuf.h"
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "device/selection.h"
#include "device/vf.h"
#include "formats/bits.h"
#include "formats/firmware/anchors.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "port/macro.h"
#include "production/batch.h"
#include "production/steps.h"
#include <algorithm>
#include <iterator>

using namespace production;

namespace {

bool has_dazorez(Tcl_Interp* interp) {
    return is_chip_tavik(interp) || is_chip_quillet(interp) || is_chip_skarrow2(interp);
}

// Whether the firmware hangs while it starts: the tool has waited for it, but it still isn't running. Returns false for
// Tavik, Quillet and Skarrow2, because their firmware doesn't report this.
bool is_starting(Tcl_Interp* interp) {
    constexpr formats::field stage{24, 4};
    constexpr uint32_t running = 6;
    uint32_t state = 0;
    return !has_dazorez(interp) && dg_reg_read_direct(firmware::state_register, &state) == 0 &&
           formats::get(state, stage) != running;
}

// Whether the NVRAM of the selected adapter is incomplete: it is empty or damaged, or has the unfinished mark of
// another run. The unfinished mark of this run doesn't count, because only the addresses or the VPD are missing then.
bool is_half_written(const board& board) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return false;
    if (!nvram::has_firmware(entries) || !nvram::damage_of_directory(entries).empty()) return true;
    const auto is_selected = [](uint8_t adapter) { return adapter == dg_current()->board_idx; };
    return std::ranges::none_of(board.programmed, is_selected) && !nvram::board_mark().empty();
}

// Restarts the firmware, and returns whether it runs. If the NVRAM is incomplete, the firmware isn't restarted: it
// might not start again, and the next run needs it to write the rest.
bool start_firmware_anew(const board& board) {
    return !is_starting(board.interp) && (is_half_written(board) || attempt(board.interp, {"reset", "rodod"}));
}

}

step_result production::on_each_device(board& board, const std::function<step>& work) {
    for (const uint32_t number : std::vector(board.devices)) { // WORK may remove devices from the list
        if (!std::ranges::count(board.devices, number)) continue;
        board.at = number;
        if (do_select_device(board.interp, number) != 0) return board.fail(code::selection);
        if (const step_result then = work(board); then != step_result::go_on) return then;
    }
    return step_result::go_on;
}

step_result production::on_each_adapter(board& board, step* work) {
    std::vector<uint8_t> reached;
    return on_each_device(board, [&](auto&) {
        const uint8_t adapter = adapter_of(board.at);
        // A hidden device doesn't report its port, so is_first_port_func can't be used for it.
        const bool is_dead = dg_current() && dg_current()->hidden;
        if (std::ranges::count(reached, adapter) && (is_dead || !is_first_port_func(board.interp)))
            return step_result::go_on;
        reached.push_back(adapter);
        return work(board);
    });
}

uint8_t production::adapter_of(uint32_t number) {
    const pci_dev_info_t* const device = dg_dev_info_by_idx(number);
    return device ? device->board_idx : 0; // without PCI there is no device, but one adapter
}

bool production::is_present(uint32_t number) {
    if (dg_get_no_pci_mode()) return true; // there is no bus to ask

    const pci_dev_rec_t& record = dg_dev_info_by_idx(number)->pci_info;
    const platform::Location before = pcicfg_dut_get_bdf();
    uint32_t vendor = 0;
    pcicfg_dut_set_bdf(record.location);
    pcicfg_dut_read(0, 2, &vendor);
    pcicfg_dut_set_bdf(before);
    return vendor == record.vendor_id;
}

bool production::tells_address(uint32_t number) {
    return dg_dev_info_by_idx(number)->device->manuf_valid & chip::mac_valid;
}

void production::ask_firmware(board& board) {
    dg_read_dev_info_all();
    std::ranges::copy_if(board.devices, std::back_inserter(board.answered), tells_address);
}

// The command `device refresh` doesn't ask the firmware again. The command `device NUMBER` does, so it runs afterwards.
bool production::refresh_device(Tcl_Interp* interp) {
    return evaluate(interp, {"device", "refresh"}) &&
           evaluate(interp, {"device", shell::get(interp, "::current", "DEV"), "-no_display"});
}

bool production::reset_all(const board& board) {
    return attempt(board.interp, {"reset", "all"}) && start_firmware_anew(board);
}

bool production::restart_firmware(const board& board) {
    const bool runs = start_firmware_anew(board);
    refresh_device(board.interp);
    return runs;
}

int reset_devices_on_exit(Tcl_Interp* interp) {
    if (dg_get_no_pci_mode() || !cmd_has_full_access(interp)) return 0;

    for (auto number = static_cast<uint32_t>(br_devices().size()); number > 0; --number) {
        pci_dev_info_t& device = *dg_dev_info_by_idx(number);
        const platform::Location& at = device.pci_info.location;
        msg_printf(no_colour, print_inform, "device #%u; BDF=%d/%d/%d\n", number, at.bus, at.device, at.function);
        if (device.hidden || !evaluate(interp, {"device", std::to_string(number)})) continue;

        if (!device.vf_devices.empty()) dg_vfs_cleanup(device, true);
        if (!port::macro_of(*device.device).ownership || shell::get(interp, "::current", "CHIP_BUILD") != "ASIC")
            continue;

        const char* const what = at.function == 0 ? "all" : "mac";
        msg_printf(no_colour, print_inform, "Doing reset %s on #%u\n", at.function == 0 ? "all" : "MAC", number);
        if (!evaluate(interp, {"reset", what})) say("reset %s failed on device #%u\n", what, number);
    }
    return 0;
}
