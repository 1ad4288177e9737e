// The command `pcicfg`: reads and writes the PCI configuration space of the device under test.
#include "device/access.h"
#include "device/commands.h"
#include "device/commands/show.h"
#include "device/device.h"
#include "registers/registers.h"
#include "shell/print.h"
#include "shell/words.h"

const char tcl_al_pcicfg_usage[] = "Access data from PCIE config space using config cycle.\n\n"
                                   "Usage: pcicfg read <addr> [1|2|4]\n"
                                   "       pcicfg show <begin_addr> <nbytes>\n"
                                   "       pcicfg write <addr> <value> [1|2|4]\n";

namespace {

using shell::args;

constexpr char read_words[] = "pcicfg read <addr> [1|2|4|-detail]";
constexpr char write_words[] = "pcicfg write <addr> <value> [1|2|4]";

uint32_t align(uint32_t address, uint32_t width) { return address / width * width; }

uint32_t all_ones(uint32_t width) { return UINT32_MAX >> (32 - 8 * width); }

int get_width(Tcl_Interp* interp, Tcl_Obj* word, const char* expected, uint32_t& width) {
    if (!shell::number(interp, word, width)) return TCL_ERROR;
    return width == 1 || width == 2 || width == 4 ? TCL_OK : shell::fail_args(interp, expected);
}

// If the PCI function doesn't respond, the result is all ones, as on a real PCI bus.
int tcl_al_pcicfg_read(Tcl_Interp* interp, args words) {
    uint32_t address, width = 4;
    if (!shell::number(interp, words[0], address)) return TCL_ERROR;
    const bool detail = words.size() == 2 && shell::view(words[1]) == "-detail";
    if (words.size() == 2 && !detail && get_width(interp, words[1], read_words, width) != TCL_OK) return TCL_ERROR;

    uint32_t value = all_ones(width);
    const int status = pcicfg_dut_read(align(address, width), static_cast<int>(width), &value);
    if (detail && status == 0) {
        say("%s", regdec_decode_reg(address, value).data());
    } else {
        Tcl_SetObjResult(interp, shell::hex(value));
    }
    return TCL_OK;
}

int tcl_al_pcicfg_write(Tcl_Interp* interp, args words) {
    uint32_t address, value, width = 4;
    if (!shell::number(interp, words[0], address)) return TCL_ERROR;
    if (!shell::number(interp, words[1], value)) return TCL_ERROR;
    if (words.size() > 2 && get_width(interp, words[2], write_words, width) != TCL_OK) return TCL_ERROR;

    const uint32_t written = value & all_ones(width);
    const int status = pcicfg_dut_write(align(address, width), static_cast<int>(width), written);
    if (status == 0) return TCL_OK;

    const char* const name = width == 1 ? "byte" : width == 2 ? "word" : "dword";
    device::print_status(format("PCIE config %s write cycle failed", name).c_str(), status);
    const bool by_setdut = !dg_current() && !br_devices().empty(); // `pci setdut` has chosen the function, not `device`
    if (const std::string obstacle = device::obstacle(); !by_setdut && !obstacle.empty()) say("%s\n", obstacle.c_str());
    return TCL_ERROR;
}

int tcl_al_pcicfg_show(Tcl_Interp* interp, args words) {
    static device::block last;
    return device::show_block(interp, words, last,
                              [](uint32_t address, uint32_t* value) { return pcicfg_dut_read(address, 4, value); });
}

constexpr shell::option options[] = {{"read", tcl_al_pcicfg_read, 1, shell::many, read_words},
                                     {"write", tcl_al_pcicfg_write, 2, shell::many, write_words},
                                     {"show", tcl_al_pcicfg_show, 0, 2, "pcicfg show <begin addr> <nbytes>"},
                                     {}};

}

int tcl_al_pcicfg_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options, "pcicfg read|write|show <args>");
}
