#include "tool/diagnostics.h"
#include "device/access.h"
#include "device/commands.h"
#include "device/env.h"
#include "device/selection.h"
#include "driver/life_cycle.h"
#include "host/console.h"
#include "host/intr.h"
#include "host/trace.h"
#include "production/batch.h"
#include "registers/registers.h"
#include "shell/console/console.h"
#include "shell/console/log.h"
#include "shell/display.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "shell/small_commands.h"
#include "tool/commands.h"

int status_of_run = 0;

namespace {

// Whether a script has defined the command NAME. Otherwise it must not be called, because Tcl completes an unknown name
// at the prompt to any command that begins with it.
bool is_command(Tcl_Interp* interp, const char* name) { return Tcl_FindCommand(interp, name, nullptr, 0) != nullptr; }

// Runs at every end of the program: after `exit`, at the end of the input, and after Ctrl-C.
void tcl_al_cleanup(ClientData data) {
    const auto interp = static_cast<Tcl_Interp*>(data);
    shell::set_background_poll(nullptr);
    if (is_command(interp, "::_ts::end")) shell::run(interp, {"_ts::end"});
    if (!dg_get_no_pci_mode() && is_command(interp, "::mcp")) shell::run(interp, {"mcp", "run"});
    tcl_al_delete_cmds(interp);
    if (dg_cleanup() != 0) say("dg_cleanup failed\n");
    dg_os_reset_color();
    tcl_al_log_cleanup();
    os_if_trace_flush_ring();
    os_if_isr_cleanup();
}

void tcl_al_ctrl_c_handler() {
    shell::set_message_output(shell::print); // a test may have redirected the messages
    tcl_io_puts("\n");                       // starts a new line below the unfinished one
    // In a series, the last board may have its result already. It must not be programmed again.
    if (shell::get(shell::interpreter(), "::sys", "BATCH") == "1")
        say("Interrupted. If the board has no result, run the same command again. If the command has the option -mac, "
            "first write the address of this board after it.\n");
    tcl_al_cleanup(shell::interpreter());
    shell::close_files(shell::interpreter());
}

int init_devices(Tcl_Interp* interp) {
    uint32_t segment, bus;
    get_sel_bus(interp, &segment, &bus);
    const int status = dg_env_init(!dg_get_no_pci_mode(), segment, bus);
    if (status == device::no_resources) {
        say("dg_env_init failed (no sesources): %s\n", diag_status_str(status));
        return TCL_ERROR;
    }
    if (status != 0) {
        say("dg_env_init failed (pci enumeration and/or Corvaine devices initialization failed): %s\n",
            diag_status_str(status));
    }
    return TCL_OK;
}

void exit_process(ClientData status) {
    reset_devices_on_exit(shell::interpreter());
    tcl_io_flush();
    os_if_poll_ctrl_c(); // if the last output was lost, the program doesn't end with success
    Tcl_SetExitProc(nullptr);
    Tcl_Exit(status ? static_cast<int>(reinterpret_cast<intptr_t>(status)) : status_of_run);
}

void tcl_al_default_vars(Tcl_Interp* interp) {
    constexpr const char* defaults[][3] = {
        {"::sys", "DISP_BYTE", "0"},
        {"::sys", "BATCH", "0"},
        {"::sys", "SYSOP", "0"},
        {"::sys", "BG_YIELD", "0"},
        {"::sys", "DUART_PORT", "1"},
        {"::sys", "IO_PORT", "1"},
        {"::sys", "IS_VDBG", "0"},
        {"::current", "IS_SPECIAL_NVM_MODE", "0"},
        {"::current", "VIRTUAL_NVM_MODE", "0"},
        {"::current", "SPECIAL_NVM_MODE_FUNC_NUM", "0"},
        {"::current", "IS_NVM_FACTORY_MODE", "0"},
        {"::current", "DEV", "0"},
        {"::current", "CHIP_NUM", "0"},
    };
    for (const auto [array, entry, value] : defaults) shell::set(interp, array, entry, value);
    if (shell::get(interp, "::sys", "DO_DEF_SEL").empty()) shell::set(interp, "::sys", "DO_DEF_SEL", "1");
    if (shell::get(interp, "::sys", "NO_PCI").empty()) shell::set(interp, "::sys", "NO_PCI", "0");
    tcl_al_update_cur_dev(interp, 0);
    set_tcl_prompt(interp);
}

void select_first_device(Tcl_Interp* interp) {
    dg_setup_dev();
    if (br_devices().empty()) return;

    dg_select_dev(*br_devices()[0]);
    tcl_al_update_cur_dev(interp, 1 << 16);
    set_tcl_prompt(interp);
}

}

int tcl_al_diag_init(Tcl_Interp* interp) {
    os_if_unload_drv();
    tcl_al_show_banner();
    os_if_attach_ctrl_c_handler(tcl_al_ctrl_c_handler);
    driver::attach_to_devices();
    if (init_devices(interp) != TCL_OK) return TCL_ERROR;

    regmap_init_pcie_array(interp);
    regmap_init_blk_arrays(interp);
    Tcl_CreateExitHandler(tcl_al_cleanup, interp);
    Tcl_SetExitProc(exit_process);
    tcl_al_default_vars(interp);
    // Until a device is selected, `pcicfg` works on the last one.
    if (!br_devices().empty()) pcicfg_dut_set_bdf(br_devices().back()->pci_info.location);
    if (shell::get(interp, "::sys", "DO_DEF_SEL") == "1") select_first_device(interp);
    shell::set(interp, "::sys", "OS_DRV", "0"); // here, no driver of the operating system uses the adapters
    return TCL_OK;
}
