#include "shell/small_commands.h"
#include "host/console.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "shell/words.h"
#include "shell/yield.h"
#include <algorithm>

const char tcl_al_version_usage[] = "Get the tdwxmt version number\n\n"
                                    "Usage: version [-sc]\n"
                                    "               -s : Display tdwxmt Version\n"
                                    "               -c : Display CHIP Version\n";

const char tcl_al_delay_usage[] = "Add a delay of microseconds or milliseconds.\n\n"
                                  "Usage: delay us <count>\n"
                                  "       delay ms <count>\n";

const char tcl_al_output_usage[] = "Turns on/off output from \"puts\" command\n\n"
                                   "Usage: output on|off|fatal|warning|inform|verbose\n";

namespace {

constexpr char register_version[] = "4.5.38\n", hwrm_version[] = "1.10.2.65";

using shell::args;

// Uses the command `reg read`, because that works with PCI and over the debug UART.
bool read_register(Tcl_Interp* interp, std::string_view address, uint32_t& value) {
    return shell::run(interp, {"reg", "read", address}) == TCL_OK &&
           shell::number(interp, Tcl_GetObjResult(interp), value);
}

std::string chip_version(Tcl_Interp* interp) {
    constexpr std::string_view release_id = "0x260040", compile_id = "0x260044";
    constexpr uint32_t no_chip = 0xDEADDEAD;

    const bool selected = shell::get(interp, "::current", "DEV") != "0";
    if (!selected && shell::get(interp, "::sys", "NO_PCI") == "0") return "";

    uint32_t release, compile;
    const bool known =
        read_register(interp, release_id, release) && release != no_chip && read_register(interp, compile_id, compile);
    Tcl_ResetResult(interp);
    if (!known) return "";
    return format("%u.%u.%u", release >> 16 & 0xf, release & 0xff, compile >> 8 & 0x7f);
}

std::string all_versions(Tcl_Interp* interp) {
    const std::string chip = chip_version(interp);
    return std::string("tdwxmt version  : ") + tool_version +
           (chip.empty() ? "\nHardware Information: None\n"
                         : "\nHardware Information \n  VERSION       :\t" + chip + "\n") +
           "  REG HDR VER   :\t" + register_version + "  HWRM VER      :\t" + hwrm_version;
}

std::string chosen_versions(Tcl_Interp* interp, args options) {
    const auto asked = [&](std::string_view option) {
        return std::ranges::find(options, option, shell::view) != options.end();
    };
    std::string text;
    if (asked("-s")) text += tool_version;
    if (asked("-c")) {
        const std::string chip = chip_version(interp);
        text += chip.empty() ? "Unknown" : chip;
    }
    if (asked("-h")) text += register_version;
    if (asked("-w")) text += hwrm_version;
    return text;
}

int delay_ticks(Tcl_Interp* interp, uint32_t ms) {
    Tcl_Obj* const timer = Tcl_GetVar2Ex(interp, "::RODOD", "delay_tmr1", TCL_GLOBAL_ONLY | TCL_LEAVE_ERR_MSG);
    if (!timer) return TCL_ERROR;

    const std::string address(shell::view(timer));
    uint32_t first, second;
    if (!read_register(interp, address, first)) return TCL_ERROR;
    dg_delay_ms_yield(ms);
    if (!read_register(interp, address, second)) return TCL_ERROR;
    return shell::answer_number(interp, static_cast<int32_t>(second - first));
}

int delay_ms(Tcl_Interp*, uint32_t ms) {
    dg_delay_ms_yield(ms);
    return TCL_OK;
}

int delay_us(Tcl_Interp*, uint32_t us) {
    dg_delay_us_yield(us);
    return TCL_OK;
}

struct delay_unit {
    const char* name;
    int (*wait)(Tcl_Interp* interp, uint32_t count);
};
constexpr delay_unit delay_units[] = {{"ms", delay_ms}, {"us", delay_us}, {"ticks", delay_ticks}, {}};

// The names of the levels that messages have. The first one is the name of print_error.
constexpr const char* level_names[] = {"fatal", "warning", "inform", "verbose", nullptr};

}

int tcl_al_hex_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) return shell::fail_args(interp, format("%s value", Tcl_GetString(argv[0])).c_str());
    Tcl_WideInt value;
    if (Tcl_GetWideIntFromObj(interp, argv[1], &value) != TCL_OK) return TCL_ERROR;

    return shell::answer(interp, format("0x%08x", static_cast<uint32_t>(value)));
}

int tcl_al_version_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const std::string text = argc > 1 ? chosen_versions(interp, shell::arguments(argc, argv)) : all_versions(interp);
    return shell::answer(interp, text);
}

int tcl_al_delay_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const delay_unit* const unit = argc == 3 ? shell::find_row(nullptr, argv[1], delay_units) : nullptr;
    uint32_t time;
    if (!unit || !shell::number(nullptr, argv[2], time, 0, UINT32_MAX))
        return shell::fail_args(interp, "delay ms|us <count>");
    return unit->wait(interp, time);
}

int tcl_al_output_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc > 2) return shell::fail_args(interp, "output on|off|fatal|warning|inform|verbose");
    if (argc == 2) {
        const char* const* const name = shell::find_row(interp, argv[1], level_names);
        if (!name) return TCL_ERROR;
        msg_set_print_level(print_error + static_cast<uint32_t>(name - level_names));
    }
    return shell::answer(interp, level_names[msg_get_print_level() - print_error]);
}

int tcl_al_set_tcl_error_cmd(ClientData, Tcl_Interp*, int argc, Tcl_Obj* const argv[]) {
    uint32_t on;
    if (argc != 2 || !shell::number(nullptr, argv[1], on, 0, 1)) return TCL_ERROR;
    shell::show_variable_names(on == 1);
    return TCL_OK;
}

// Returns one key to a script, or an empty text at the end of the input.
int tcl_getc(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const[]) {
    if (argc != 1) return shell::fail_args(interp, "getc :too many args");

    const int key = os_if_console_getkey();
    const auto character = static_cast<Tcl_UniChar>(key);
    return shell::answer(interp, Tcl_NewUnicodeObj(&character, key == key_end_of_input ? 0 : 1));
}

void tcl_al_show_banner() {
    say("UEFI tdwxmt_x64 (lite) -- Corvaine Manufacturing tool, version %s\n"
        "For use on the production line and at the bench. \"help\" lists the commands.\n",
        tool_version);
}
