// The command `device`: lists the devices, and selects the one that other commands work on.
#include "device/commands/device_cmd.h"
#include "device/commands.h"
#include "device/commands/show.h"
#include "device/current.h"
#include "device/device.h"
#include "device/env.h"
#include "device/selection.h"
#include "shell/util.h"
#include "shell/words.h"
#include <algorithm>
#include <string>

bool reprog_mode = false;

const char tcl_al_device_usage[] =
    "Display brief information on all devices or on a selected device\n\n"
    "Usage: device [<dev_num>|-l]\n"
    "If -l option is given, the command will return the list of pairs (DID,VID)\n"
    "for all devices.\n\n"
    "refresh  Refresh device information.\n"
    "Notes: \n"
    "Without any arguments, the command displays information on all devices.\n"
    "When denNum is provided, the command displays information regarding the selected device.\n";

namespace {

using shell::args;

constexpr uint32_t no_such_number = UINT32_MAX;

bool refresh_pending = false;

// The command `device refresh` has two parts. This is the second one, which runs at the next `device` command: it sets
// up all devices, and reads their configuration through the firmware.
void set_up_devices(Tcl_Interp* interp) {
    dg_setup_dev();
    if (dg_reset_fastboot()) shell::run(interp, {"_reset::await_firmware"});
    if (!can_skip_chip_reset(interp)) dg_read_dev_info_all();
    refresh_pending = false;
}

int list_ids(Tcl_Interp* interp, args) {
    Tcl_Obj* const ids = Tcl_NewListObj(0, nullptr);
    for (const pci_dev_info_t* const device : br_devices()) {
        Tcl_Obj* const pair[] = {Tcl_NewIntObj(device->pci_info.vendor_id), Tcl_NewIntObj(device->pci_info.device_id)};
        Tcl_ListObjAppendElement(interp, ids, Tcl_NewListObj(2, pair));
    }
    return shell::answer(interp, ids);
}

int refresh(Tcl_Interp* interp, args) {
    refresh_pending = true;
    if (!dg_current()) return shell::fail(interp, device::obstacle());

    const int status = dg_refresh_cur_dev();
    if (status == 0) return TCL_OK;
    return shell::fail(interp, std::string("Failed to refresh the device: ") + diag_status_str(status));
}

// A number that is negative or too large is accepted here. It becomes no_such_number, which no device has.
bool parse_number(std::string_view text, uint32_t& number) {
    uint64_t value;
    if (str_to_u64(text, 0, &value) != 0) return false;

    number = static_cast<uint32_t>(std::min<uint64_t>(value, no_such_number));
    return true;
}

// Reads "2", or "2.1" for virtual function 1 of device 2.
bool parse_device(std::string_view word, uint32_t& number, uint32_t& vf) {
    const size_t dot = word.find('.');
    vf = 0;
    return parse_number(word.substr(0, dot), number) && (dot == word.npos || parse_number(word.substr(dot + 1), vf));
}

int tcl_al_device_select(Tcl_Interp* interp, std::string_view word) {
    const bool dotted = word.find('.') != word.npos, wants_hidden = !dotted && word.ends_with('H');
    const char* const unknown = dotted ? "Invalid device number" : "Invalid device number.";
    uint32_t number, vf;
    if (wants_hidden && word.size() != 2) return shell::fail(interp, unknown);
    if (!parse_device(wants_hidden ? word.substr(0, 1) : word, number, vf))
        return shell::fail(interp, dotted ? "Bad format in argument" : unknown);

    pci_dev_info_t* const device = dg_dev_info_by_idx(number, vf);
    if (!device || (wants_hidden && !device->hidden)) return shell::fail(interp, unknown);

    dg_select_dev(*device);
    tcl_al_update_cur_dev(interp, number << 16 | vf);
    set_tcl_prompt(interp);
    return TCL_OK;
}

// Selects a device in no-PCI mode. The tool knows nothing about the devices then, so the number only says which port
// scripts use and what the prompt shows.
int tcl_al_device_select_no_pci(Tcl_Interp* interp, std::string_view word) {
    const bool dotted = word.find('.') != word.npos;
    const char* const unknown = dotted ? "Invalid device number" : "Invalid device number.";
    uint32_t number, vf;
    if (!parse_device(word, number, vf)) return shell::fail(interp, dotted ? "Bad format in argument" : unknown);
    if (number < 1 || (dotted && vf < 1) || std::max(number, vf) == no_such_number) return shell::fail(interp, unknown);

    const std::string port = std::to_string(number - 1);
    const std::string name = device::name_of(number, vf);
    const std::pair<const char*, std::string_view> values[] = {
        {"DEV", name},     {"PORT_ID", port},    {"DRV_STATE", "NONE"}, {"INTR_TEST_MODE", "NONE"},
        {"PHY_ADDR", "0"}, {"PHY_MODE", "CL47"}, {"CPU", "NONE"},       {"HWRM", "0"}};
    for (const auto& [entry, value] : values) shell::set(interp, "::current", entry, value);
    set_tcl_prompt(interp);
    return TCL_OK;
}

constexpr shell::option options[] = {{"-l", list_ids},
                                     {"-a", device::list_all_devices},
                                     {"vf_en", device::enable_vfs},
                                     {"vf_list", device::list_vfs},
                                     {"refresh", refresh},
                                     {"vf_dis", device::disable_vfs},
                                     {"vf_show", device::show_vfs}};

}

int tcl_al_device_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc > 3) return shell::fail_args(interp, "device <devNum>");

    constexpr char only_numbers[] = "In no-PCI mode a device can only be chosen by its number";
    const bool no_pci = dg_get_no_pci_mode();
    if (refresh_pending && !no_pci) set_up_devices(interp);
    if (argc == 1) return no_pci ? device::refuse(only_numbers) : device::list_devices(interp);

    const std::string_view word = shell::view(argv[1]);
    for (const shell::option& option : options) {
        if (word == option.name)
            return no_pci ? device::refuse(only_numbers) : option.run(interp, args(argv + 2, argv + argc));
    }
    if (argc == 3 && shell::view(argv[2]) != "-no_display")
        return device::refuse("Unknown option: " + std::string(shell::view(argv[2])));
    return no_pci ? tcl_al_device_select_no_pci(interp, word) : tcl_al_device_select(interp, word);
}

int tcl_al_obstacle_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return shell::answer(interp, device::obstacle());
}
