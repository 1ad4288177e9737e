#include "device/commands.h"
#include "device/env.h"
#include "device/selection.h"
#include "host/host.h"
#include "platform/heap.h"
#include "production/batch.h"
#include "production/codes.h"
#include "registers/registers.h"
#include "shell/console/loop.h"
#include "shell/embedded/scripts.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "tool/commands.h"
#include "tool/diagnostics.h"
#include "tool/options.h"
#include "tool/tool.h"
#include <cstdlib>
#include <filesystem>
#include <new>

namespace {

constexpr int failed = 1;

Tcl_Obj* from_outside(const char* word) {
    Tcl_DString converted;
    Tcl_ExternalToUtfDString(nullptr, word, -1, &converted);
    Tcl_Obj* const object = Tcl_NewStringObj(Tcl_DStringValue(&converted), Tcl_DStringLength(&converted));
    Tcl_DStringFree(&converted);
    return object;
}

void set_words(Tcl_Interp* interp, std::span<char* const> words) {
    const auto set = [&](const char* name, Tcl_Obj* value) {
        Tcl_SetVar2Ex(interp, name, nullptr, value, TCL_GLOBAL_ONLY);
    };
    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    for (const char* const word : words.subspan(1)) Tcl_ListObjAppendElement(nullptr, list, from_outside(word));
    set("argv", list);
    set("argc", Tcl_NewIntObj(static_cast<int>(words.size()) - 1));
    set("argv0", from_outside(words[0]));
    set("tcl_interactive", Tcl_NewIntObj(host::current().console.keyboard()));
}

// Sets the variables that tell scripts the working folder and some of its subfolders.
void set_folders(Tcl_Interp* interp) {
    std::error_code error;
    std::string folder = std::filesystem::current_path(error).string();
    if (error) return;

    if (folder.ends_with('/') || folder.ends_with('\\')) folder += ".";
    shell::set(interp, "::sys", "CVN60021_DIR", folder);
    shell::set(interp, "::sys", "DIAG_ROOT", folder);
    shell::set(interp, "::sys", "FW_ROOT", folder + "/fw");
    shell::set(interp, "::env", "TCL_LIBRARY", folder + "/library");
    Tcl_Obj* const packages = shell::text(folder + "/tcllib");
    Tcl_SetVar2Ex(interp, "::env", "TCLLIBPATH", Tcl_NewListObj(1, &packages), TCL_GLOBAL_ONLY);
}

int init_application(Tcl_Interp* interp) {
    if (shell::init_interpreter(interp) != TCL_OK || tcl_al_diag_init(interp) != TCL_OK) return TCL_ERROR;
    tcl_al_register_cmds(interp);
    shell::print("\n\n\n");
    Tcl_SetVar(interp, "tcl_rcFileName", "./tclsh.rc", TCL_GLOBAL_ONLY);
    return TCL_OK;
}

// Reads how the NVRAM configures the ports. In a production run, the batch does this later.
void read_configuration(Tcl_Interp* interp) {
    if (dg_get_no_pci_mode() || !dg_current()) return;
    dg_read_dev_info_all();
    do_select_device(interp, dg_current()->idx + 1);
}

bool run_device_cmd(Tcl_Interp* interp) {
    if (dg_get_no_pci_mode() || shell::get(interp, "::current", "TOTAL_DEV") == "NONE") return true;
    Tcl_ResetResult(interp);
    if (shell::run(interp, {"device"}) == TCL_OK) return true;
    say("%s\n", shell::error_text(interp).c_str());
    return false;
}

}

void tool::run(platform::Host& host, program which, std::span<char* const> words) {
    std::set_new_handler(platform::out_of_memory);
    host::attach(host);
    Tcl_Interp* const interp = shell::create_interpreter(words[0]);
    scan_args_no_pci(interp, words);
    set_words(interp, words);
    set_folders(interp);
    tcl_main_parse_args(interp, words);
    if (init_application(interp) != TCL_OK) {
        say("application-specific initialization failed: %s\n", shell::error_text(interp).c_str());
    }
    std::error_code ignored; // If the disk doesn't respond, the tool starts as if the file existed.
    reprog_mode = std::filesystem::status("start.tcl", ignored).type() == std::filesystem::file_type::not_found;
    tcl_al_load_scripts(interp, shell::scripts_files, registers::set_field_constants);

    if (which == program::production) {
        shell::set(interp, "::sys", "BATCH", "1"); // in a production run, the output doesn't wait for a reader
        const batch_result batch = start_batch_mode(interp, words);
        shell::set(interp, "::sys", "BATCH", "0");
        status_of_run = production::code::exit_status(batch.code, host.system.largest_exit_code());
        if (!batch.stay && !dg_get_no_pci_mode()) Tcl_Exit(status_of_run);
    } else {
        read_configuration(interp);
    }
    if (!reprog_mode && !run_device_cmd(interp)) Tcl_Exit(failed);
    shell::interactive_loop(interp);
    Tcl_Exit(status_of_run);
    std::abort(); // never reached, but the compiler doesn't know this
}
