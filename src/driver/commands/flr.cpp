#include "driver/commands/flr.h"
#include "device/adapter.h"
#include "device/commands.h"
#include "device/env.h"
#include "device/reset_script.h"
#include "device/selection.h"
#include "shell/print.h"
#include <algorithm>

namespace {

using device::failure;
using driver::reset_operations;

// A PCI function, by the numbers that the user types. Both numbers begin at 1. For a physical function, vf is 0.
struct function {
    uint32_t number = 0, vf = 0;

    bool operator==(const function&) const = default;
};

// The PCI functions to reset. None is listed twice, and a virtual function isn't listed if its parent is.
struct targets {
    std::vector<uint32_t> pfs;
    std::vector<function> vfs;
};

lm_device& driver_of(function which) { return *dg_dev_info_by_idx(which.number, which.vf)->device; }
uint32_t vfs_of(uint32_t pf) { return static_cast<uint32_t>(dg_dev_info_by_idx(pf)->vf_devices.size()); }

int refuse(Tcl_Interp* interp, const char* reason) {
    shell::fail(interp, reason);
    return failure;
}

bool parse_function(std::string_view word, function& named) {
    if (split_dev_arg(word, &named.number, &named.vf) != 0) return false;

    const pci_dev_info_t* const found = dg_dev_info_by_idx(named.number, named.vf);
    return found && found->device;
}

bool read_current(Tcl_Interp* interp, function& current) {
    if (parse_function(shell::get(interp, "::current", "DEV"), current)) return true;

    host::trace(trace_error, nullptr, "Debug Break Message: ::current(DEV) is not properly set\n");
    return false;
}

void add(targets& to, function named) {
    if (named.vf == 0 && !std::ranges::count(to.pfs, named.number)) to.pfs.push_back(named.number);
    if (named.vf != 0 && !std::ranges::count(to.vfs, named)) to.vfs.push_back(named);
    std::erase_if(to.vfs, [&](function vf) { return std::ranges::count(to.pfs, vf.number) != 0; });
}

// Reads the list of devices. Returns false if a word doesn't name a device, or if the devices belong to different
// adapters.
bool parse_flr_dev_list(Tcl_Obj* list, targets& listed) {
    shell::args words;
    if (list->typePtr != Tcl_GetObjType("list")) return false;
    if (!shell::elements(nullptr, list, words) || words.empty()) return false;

    const pci_dev_info_t* first = nullptr;
    for (Tcl_Obj* const word : words) {
        function named;
        if (!parse_function(shell::view(word), named)) return false;

        if (!first) first = dg_dev_info_by_idx(named.number);
        if (!dg_is_same_adapter(*first, *dg_dev_info_by_idx(named.number))) return false;
        add(listed, named);
    }
    return true;
}

// Returns the number of the physical function whose firmware carries out the reset, or -1 if there is none. If only
// virtual functions are reset, it is their parent. Otherwise it is a physical function of the same adapter that isn't
// reset itself.
int master_of(const targets& listed) {
    return listed.pfs.empty() ? static_cast<int>(listed.vfs.front().number) : dg_get_other_pf_idx(listed.pfs);
}

// Prepares the drivers for the reset. The drivers of virtual functions are prepared before the driver of their physical
// function.
bool dg_flr_prep(const reset_operations& family, const targets& listed) {
    for (const uint32_t pf : listed.pfs) {
        for (uint32_t vf = 1; vf <= vfs_of(pf); ++vf) {
            if (family.flr_prep(driver_of({pf, vf}), false) != 0) return false;
        }
        if (family.flr_prep(driver_of({pf}), true) != 0) return false;
    }
    return std::ranges::all_of(listed.vfs, [&](function vf) { return family.flr_prep(driver_of(vf), true) == 0; });
}

// Tells the drivers that the reset is done. The driver of a physical function is told before those of its virtual
// functions.
bool dg_flr_comp(const reset_operations& family, const targets& listed) {
    for (const uint32_t pf : listed.pfs) {
        for (uint32_t vf = 0; vf <= vfs_of(pf); ++vf) {
            if (family.flr_comp(driver_of({pf, vf})) != 0) return false;
        }
    }
    return std::ranges::all_of(listed.vfs, [&](function vf) { return family.flr_comp(driver_of(vf)) == 0; });
}

// Resets the PCI functions. If a step fails, the steps after it aren't carried out, and the drivers stay prepared for
// the reset.
bool basic_flr(Tcl_Interp* interp, const reset_operations& family, const targets& listed, uint32_t master) {
    if (device::prepare_reset_script(interp) != TCL_OK) {
        say("MCP script execution(mcp_flr_prep) returned an error\n");
        return false;
    }
    return dg_flr_prep(family, listed) && device::run_reset_script(interp, master) == TCL_OK &&
           dg_flr_comp(family, listed);
}

int dg_do_drv_flr(const reset_operations& family, function which) {
    const int status = family.drv_flr(driver_of(which));
    if (status != 0) say("dg_dev_drv_flr failed: %d\n", status);
    return status;
}

int dg_do_pf_flr(const reset_operations& family, uint32_t pf) {
    if (const int status = dg_do_drv_flr(family, {pf})) return status;
    if (vfs_of(pf) != 0) family.pf_flr(driver_of({pf}));

    for (uint32_t vf = 1; vf <= vfs_of(pf); ++vf) {
        if (const int status = dg_do_drv_flr(family, {pf, vf})) {
            say("dg_do_drv_flr(%u, %u) failed: %d\n", pf, vf, status);
            return status;
        }
    }
    return 0;
}

bool restart_drivers(const reset_operations& family, const targets& listed) {
    for (size_t i = 0; i < listed.pfs.size(); ++i) {
        if (dg_do_pf_flr(family, listed.pfs[i]) == 0) continue;
        say("dg_do_pf_flr[%zu] failed\n", i);
        return false;
    }
    for (size_t i = 0; i < listed.vfs.size(); ++i) {
        if (dg_do_drv_flr(family, listed.vfs[i]) == 0) continue;
        say("dg_do_drv_flr for VF[%zu] failed\n", i);
        return false;
    }
    return true;
}

int driver_multi_flr(Tcl_Interp* interp, const reset_operations* family, const targets& listed) {
    const int master = master_of(listed);
    if (master < 0) {
        say("Couldn't select a master PF.\n");
        return failure;
    }
    // This is checked before the script runs, because the script would prepare the firmware for a reset that never
    // comes.
    if (!family) return refuse(interp, "The adapters of this family have no function-level reset; nothing was changed");

    function current;
    if (!basic_flr(interp, *family, listed, static_cast<uint32_t>(master)) || !restart_drivers(*family, listed) ||
        !read_current(interp, current))
        return failure;

    tcl_al_update_cur_dev(interp, current.number << 16 | current.vf);
    Tcl_ResetResult(interp);
    return 0;
}

}

int driver_flr(Tcl_Interp* interp, shell::args words, const reset_operations* operations) {
    if (words.size() > 1) return refuse(interp, "Too many parameters");

    targets listed;
    if (words.empty()) {
        function current;
        if (!read_current(interp, current)) return failure;
        add(listed, current);
    } else if (!parse_flr_dev_list(words[0], listed)) {
        return refuse(interp, "Invalid parameter type, should be a list of strings represending device numbers (VF or "
                              "PF) residing on the same ASIC");
    }
    return driver_multi_flr(interp, operations, listed);
}
