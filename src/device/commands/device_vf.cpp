// The subcommands of `device` for virtual functions.
#include "device/commands/device_cmd.h"
#include "device/commands/show.h"
#include "device/current.h"
#include "device/device.h"
#include "device/reset_script.h"
#include "device/selection.h"
#include "device/vf.h"
#include "shell/print.h"
#include <string>

namespace {

// Returns the selected device if it can have virtual functions. Otherwise returns null, with a message as the result.
pci_dev_info_t* get_physical(Tcl_Interp* interp) {
    pci_dev_info_t* const device = dg_current();
    if (device && !device->parent_pf_dev && device->max_vfs > 0) return device;

    if (!device) say("%s\n", device::obstacle().c_str());
    const bool is_vf = device && device->parent_pf_dev;
    if (is_vf) say("Select the device itself first, not its virtual function.\n");
    shell::fail(interp, is_vf ? "Current device is a VF" : "Current device doesn't support SRIOV capability");
    return nullptr;
}

int tcl_al_vf_dis_flr(Tcl_Interp* interp, pci_dev_info_t& device) {
    if (const int code = device::prepare_reset_script(interp)) {
        say("MCP script execution(mcp_flr_prep) returned an error: %d\n", code);
        return code;
    }
    if (const int code = device::run_reset_script(interp, device.idx + 1)) return code;
    return dg_vfs_cleanup(device, false) ? 1 : 0;
}

void show_vf(const pci_dev_info_t& vf) {
    um_dev_info_t info;
    dg_get_dev_info(vf, info);
    const platform::Location& at = vf.pci_info.location;
    say("%2d: %02X:%02X:%02X:%02X 0x%08X %-3d", vf.idx + 1, at.segment, at.bus, at.device, at.function,
        static_cast<uint32_t>(info.bar[0]), vf.pci_info.interrupt_line);
    if (info.fw_version.empty()) {
        say("Invalid NVM content\n");
    } else {
        say(" %17s\n", info.mac.c_str());
    }
    say("%-16s0x%04X\n", " ", static_cast<uint32_t>(info.bar[1]));
}

}

int device::enable_vfs(Tcl_Interp* interp, shell::args words) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    pci_dev_info_t* const device = get_physical(interp);
    if (!device) return TCL_ERROR;

    if (!device->vf_devices.empty()) return shell::answer(interp, "VFs already enabled");

    const uint32_t most = device->max_vfs;
    uint32_t count = most;
    if (!words.empty() && !shell::number(nullptr, words[0], count, 0, most))
        return shell::fail(interp, format("Cannot enable %s VFs. Max is %u", Tcl_GetString(words[0]), most));
    const int status = dg_vf_en(static_cast<uint16_t>(count));
    return status ? shell::fail(interp, format("dg_vf_en() failed. rc = %d", status)) : TCL_OK;
}

int device::disable_vfs(Tcl_Interp* interp, shell::args words) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    pci_dev_info_t* const device = get_physical(interp);
    if (!device) return TCL_ERROR;

    if (device->vf_devices.empty()) return shell::fail(interp, "device_vf_cmd: cannot disable VF: already disabled");
    if (words.empty()) {
        const int status = dg_vfs_cleanup(*device, true);
        return status ? shell::fail(interp, format("dg_vf_dis() failed. rc = %d", status)) : TCL_OK;
    }

    if (shell::view(words[0]) != "flr")
        return shell::fail(interp, "Invalid parameter: " + std::string(shell::view(words[0])));
    const int status = tcl_al_vf_dis_flr(interp, *device);
    return status ? shell::fail(interp, format("tcl_al_vf_dis_flr() failed. rc = %d", status)) : TCL_OK;
}

int device::list_vfs(Tcl_Interp* interp, shell::args) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    Tcl_Obj* const names = Tcl_NewListObj(0, nullptr);
    for (const pci_dev_info_t* const device : br_devices()) {
        for (const pci_dev_info_t& vf : device->vf_devices)
            Tcl_ListObjAppendElement(interp, names, shell::text(name_of(device->idx + 1, vf.idx + 1)));
    }
    return shell::answer(interp, names);
}

int device::show_vfs(Tcl_Interp*, shell::args) {
    const pci_dev_info_t* const device = dg_current();
    if (!device || (!device->parent_pf_dev && device->vf_devices.empty()))
        return device::refuse("The selected device has no virtual functions");

    say("%2s: %-12s %-9s %3s %-6s\n", "C", "Bus", "Base", "IRQ", "     MAC    ");
    if (device->parent_pf_dev) show_vf(*device);
    for (const pci_dev_info_t& vf : device->vf_devices) show_vf(vf);
    return TCL_OK;
}
