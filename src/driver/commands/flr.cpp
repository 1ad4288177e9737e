#include "device/adapter.h"
#include "device/selection.h"
#include "driver/commands/driver_cmd.h"
#include "shell/print.h"

namespace {

constexpr int failure = -1;

// Every word must name a function of one adapter. The numbers of the physical ones go to PFS.
bool parse_flr_dev_list(Tcl_Obj* list, std::vector<uint32_t>& pfs) {
    shell::args words;
    if (list->typePtr != Tcl_GetObjType("list")) return false;
    if (!shell::elements(nullptr, list, words) || words.empty()) return false;

    const pci_dev_info_t* first = nullptr;
    for (Tcl_Obj* const word : words) {
        uint32_t number = 0, vf = 0;
        if (split_dev_arg(shell::view(word), &number, &vf) != 0 || !dg_get_dev(number, vf)) return false;

        if (!first) first = dg_get_dev(number);
        if (!dg_is_same_adapter(*first, *dg_get_dev(number))) return false;
        if (vf == 0) pfs.push_back(number);
    }
    return true;
}

int refuse(Tcl_Interp* interp, const char* reason) {
    shell::fail(interp, reason);
    return failure;
}

}

int driver_flr(Tcl_Interp* interp, shell::args words) {
    if (words.size() > 1) return refuse(interp, "Too many parameters");

    std::vector<uint32_t> pfs;
    if (words.empty() && !dg_current()) {
        host::trace(trace_error, nullptr, "Debug Break Message: ::current(DEV) is not properly set\n");
        return failure;
    }
    if (words.empty() && !dg_current()->parent_pf_dev) pfs.push_back(dg_current()->idx + 1);
    if (!words.empty() && !parse_flr_dev_list(words[0], pfs)) {
        return refuse(interp, "Invalid parameter type, should be a list of strings represending device numbers (VF or "
                              "PF) residing on the same ASIC");
    }
    if (!pfs.empty() && dg_get_other_pf_idx(pfs) < 0) {
        say("Couldn't select a master PF.\n");
        return failure;
    }

    // Said before the external script has prepared the firmware for a reset that can't follow.
    return refuse(interp, "The adapters of this family have no function-level reset; nothing was changed");
}
