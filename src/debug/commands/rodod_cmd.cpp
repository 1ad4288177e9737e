#include "debug/commands.h"
#include "debug/commands/rodod.h"
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/firmware/anchors.h"
#include "shell/print.h"
#include "shell/yield.h"

const char tcl_al_rodod_usage[] = "Debugger for on-chip ARM processor(Nb/Wdl/KQ)\n\n"
                                  "Usage: rodod run\n"
                                  "       rodod halt\n"
                                  "       rodod mem [addr [value1 [value2 ... ]]]\n"
                                  "       rodod trace\n"
                                  "       rodod reset\n"
                                  "       rodod decode [shmem|???]\n";

const char tcl_al_primate_usage[] = "Debugger for on-chip ARM processor(Tavik/Quillet)\n\n"
                                    "Usage: primate trace [srt]\n"
                                    "       primate hwrm\n"
                                    "       primate decode [shmem|device|port|pf|vf|stat|mhb|srt <arg...>]\n"
                                    "       primate uart [out <srt|crt|default|disable>]\n"
                                    "       primate uart flush [enable|disable]\n"
                                    "       primate uart show\n";

namespace {

using shell::args;

bool arrives(uint32_t address, uint32_t value) { return dg_reg_write(address, value) == 0 && device::answers(); }

// Runs COMMAND. If it fails, this function prints FAILURE but still returns TCL_OK, because scripts call `run`, `halt`
// and `reset` without a `catch`.
int attempt(Tcl_Interp* interp, std::initializer_list<std::string_view> command, const char* failure) {
    if (shell::run(interp, command) != TCL_OK) say("%s \n%s\n", failure, Tcl_GetStringResult(interp));
    Tcl_ResetResult(interp);
    return TCL_OK;
}

int rodod_run_cmd(Tcl_Interp* interp, args) { return attempt(interp, {"_reset::run_rodod"}, "Failed to resume RODOD"); }

int rodod_halt_cmd(Tcl_Interp* interp, args) { return attempt(interp, {"halt_cpu", "RODOD"}, "Failed to halt RODOD"); }

int rodod_reset_cmd(Tcl_Interp* interp, args words) {
    constexpr uint32_t complex_reset = 0x030400DC, registers_too = 0x00800000;
    if (!cmd_has_full_access(interp)) return TCL_ERROR;

    if (words.size() == 1 && shell::view(words[0]) == "-grc") {
        msg_printf(no_colour, print_inform, "Doing reset RODOD COMP GRC \n");
        if (!arrives(complex_reset, registers_too)) say("Failed to reset RODOD COMP GRC \n");
        dg_delay_ms_yield(10);
    }
    return attempt(interp, {"reset_cpu", "RODOD"}, "Failed to reset RODOD");
}

int nothing(Tcl_Interp*, args) { return TCL_ERROR; }

constexpr shell::option rodod_options[] = {
    {"run", rodod_run_cmd},
    {"halt", rodod_halt_cmd},
    {"ctrl", nothing},
    {"mem", nothing},
    {"trace", rodod_trace_cmd},
    {"reset", rodod_reset_cmd},
    {"decode", rodod_decode_cmd},
    {"hwrm", rodod_hwrm_cmd},
    {"reg_trace", rodod_reg_trace_cmd},
    {},
};

constexpr shell::option primate_options[] = {
    {"trace", rodod_trace_cmd}, {"decode", rodod_decode_cmd}, {"hwrm", rodod_hwrm_cmd},
    {"halt", rodod_halt_cmd},   {"uart", primate_uart_cmd},   {},
};

// Runs the subcommand that the first argument names. The name may be shortened, unlike the options of most other
// commands.
int dispatch(Tcl_Interp* interp, const std::string& name, args words, const shell::option* options) {
    if (dg_current() && dg_current()->parent_pf_dev)
        return shell::fail(interp, "\"" + name + "\" command is not supported for VFs");
    if (words.empty()) return shell::fail_args(interp, (name + " option=(select) arg...").c_str());

    int index = 0;
    if (Tcl_GetIndexFromObjStruct(interp, words[0], options, sizeof *options, "option", 0, &index) != TCL_OK)
        return TCL_ERROR;
    return options[index].run(interp, words.subspan(1));
}

}

int tcl_al_rodod_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return debug::on_chip(interp, [&] {
        if (chip_is_primate_family()) return shell::fail(interp, "\"rodod\" command is not supported on this device");
        return dispatch(interp, "rodod", shell::arguments(argc, argv), rodod_options);
    });
}

int tcl_al_primate_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return debug::on_chip(interp, [&] {
        if (!chip_is_primate_family()) return shell::fail(interp, "\"primate\" command is not supprted on this device");
        return dispatch(interp, "primate", shell::arguments(argc, argv), primate_options);
    });
}

// Returns 1 if the chip has Dazorez processors, and 0 if not. Scripts need this command because the array ::current
// doesn't know the chip when it is reached over the debug UART.
int tcl_al_has_dazorez_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return debug::on_chip(interp, [&] { return shell::answer_number(interp, chip_is_primate_family()); });
}
