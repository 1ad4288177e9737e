// pcicfg: the configuration space of the device under test.
#include "device/access.h"
#include "device/commands.h"
#include "device/show.h"
#include "registers/registers.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <string>

const char tcl_al_pcicfg_usage[] = "Access data from PCIE config space using config cycle.\n\n"
                                   "Usage: pcicfg read <addr> [1|2|4]\n"
                                   "       pcicfg show <begin_addr> <nbytes>\n"
                                   "       pcicfg write <addr> <value> [1|2|4]\n";

namespace {

using device::args;

struct pcicfg_option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words);
};

uint32_t align(int address, int width) { return static_cast<uint32_t>(address & -width); }

uint32_t all_ones(int width) { return UINT32_MAX >> (32 - 8 * width); }

int get_width(Tcl_Interp* interp, Tcl_Obj* word, const char* expected, int* width) {
    if (Tcl_GetIntFromObj(interp, word, width) != TCL_OK) return TCL_ERROR;
    return *width == 1 || *width == 2 || *width == 4 ? TCL_OK : shell::fail_args(interp, expected);
}

// A function that doesn't answer reads as all ones, as it does on the bus.
int tcl_al_pcicfg_read(Tcl_Interp* interp, args words) {
    constexpr char expected[] = "pcicfg read <addr> [1|2|4|-detail]";
    int address, width = 4;
    if (words.empty()) return shell::fail_args(interp, expected);
    if (Tcl_GetIntFromObj(interp, words[0], &address) != TCL_OK) return TCL_ERROR;
    const bool detail = words.size() == 2 && shell::view(words[1]) == "-detail";
    if (words.size() == 2 && !detail && get_width(interp, words[1], expected, &width) != TCL_OK) return TCL_ERROR;

    uint32_t value = all_ones(width);
    const int status = pcicfg_dut_read(align(address, width), width, &value);
    if (detail && status == 0) {
        say("%s", regdec_decode_reg(static_cast<uint32_t>(address), value).data());
    } else {
        Tcl_SetObjResult(interp, shell::hex(value));
    }
    return TCL_OK;
}

int tcl_al_pcicfg_write(Tcl_Interp* interp, args words) {
    constexpr char expected[] = "pcicfg write <addr> <value> [1|2|4]";
    int address, value, width = 4;
    if (words.size() < 2) return shell::fail_args(interp, expected);
    if (Tcl_GetIntFromObj(interp, words[0], &address) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(interp, words[1], &value) != TCL_OK) return TCL_ERROR;
    if (words.size() > 2 && get_width(interp, words[2], expected, &width) != TCL_OK) return TCL_ERROR;

    const uint32_t written = static_cast<uint32_t>(value) & all_ones(width);
    const int status = pcicfg_dut_write(align(address, width), width, written);
    if (status == 0) return TCL_OK;

    const char* const name = width == 1 ? "byte" : width == 2 ? "word" : "dword";
    return device::print_status(("PCIE config " + std::string(name) + " write cycle failed").c_str(), status);
}

int tcl_al_pcicfg_show(Tcl_Interp* interp, args words) {
    static device::block last;
    if (words.size() > 2) return shell::fail_args(interp, "pcicfg show <begin addr> <nbytes>");
    return device::show_block(interp, words, last,
                              [](uint32_t address, uint32_t* value) { return pcicfg_dut_read(address, 4, value); });
}

constexpr pcicfg_option options[] = {
    {"read", tcl_al_pcicfg_read}, {"write", tcl_al_pcicfg_write}, {"show", tcl_al_pcicfg_show}, {nullptr, nullptr}};

}

int tcl_al_pcicfg_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) return shell::fail_args(interp, "pcicfg read|write|show <args>");
    int option;
    if (Tcl_GetIndexFromObjStruct(interp, argv[1], options, sizeof *options, "option", TCL_EXACT, &option) != TCL_OK) {
        return TCL_ERROR;
    }
    return options[option].run(interp, args(argv + 2, argv + argc));
}
