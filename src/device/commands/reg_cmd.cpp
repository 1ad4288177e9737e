// The command `reg`: reads and writes the registers of the chip.
#include "chip/addresses.h"
#include "device/access.h"
#include "device/commands.h"
#include "device/commands/show.h"
#include "device/device.h"
#include "host/console.h"
#include "registers/registers.h"
#include "shell/console/console.h"
#include "shell/print.h"
#include "shell/words.h"
#include <algorithm>

const char tcl_al_reg_usage[] = "Read, show or write a 32-bit value to a register\n\n"
                                "Read a block of registers\n\n"
                                "Usage: reg read <addr>\n"
                                "       reg write <addr> <value>\n"
                                "       reg show [<addr> [bytecount]]\n";

namespace {

using shell::args;

// A subcommand of `reg`, and the two functions with which it reads and writes a register. The subcommands `read`,
// `iread`, `dread` and `cread` differ only in these functions.
struct reg_option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words, const reg_option& option);
    int (*read)(uint32_t address, uint32_t* value);
    int (*write)(uint32_t address, uint32_t value);
};

constexpr uint32_t chunk_size = 4096; // in bytes, so that a long list can be interrupted

bool get_register(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& address) {
    if (!shell::number(interp, word, address)) return false;
    if (address % 4) shell::fail(interp, "Address value must be a multiple of 4");
    return address % 4 == 0;
}

int fail_access(uint32_t address) { return device::refuse(format("No access to register 0x%x", address)); }

int tcl_al_reg_read(Tcl_Interp* interp, args words, const reg_option& option) {
    uint32_t address, value = 0;
    if (words.empty()) return shell::fail_args(interp, "reg read|iread|dread <addr>");
    if (!get_register(interp, words[0], address)) return TCL_ERROR;
    if (option.read(address, &value) != 0) return fail_access(address);

    if (option.read == dg_reg_read && words.size() == 2 && shell::view(words[1]) == "-detail") {
        say("%s", regdec_decode_reg(address, value).data());
    } else {
        Tcl_SetObjResult(interp, shell::hex(value));
    }
    return TCL_OK;
}

int tcl_al_reg_show(Tcl_Interp* interp, args words, const reg_option& option) {
    static device::block last;

    // Through the debug UART each register takes a long time, so the size is limited.
    const uint32_t limit = dg_get_no_pci_mode() ? device::show_limit(interp) : UINT32_MAX;
    device::block wanted;
    if (words.size() > 2) return shell::fail_args(interp, "reg show|ishow [<begin addr> [<nbytes>] ]");
    if (device::parse_block(interp, words, last, limit, wanted) != TCL_OK) return TCL_ERROR;
    if (wanted.start % 4) return shell::fail(interp, "Address value must be a multiple of 4");

    std::vector<uint32_t> dwords;
    for (uint64_t done = 0; done < wanted.size; done += chunk_size) {
        const device::block chunk = {wanted.start + done, std::min<uint64_t>(wanted.size - done, chunk_size)};
        if (device::read_block(interp, chunk, option.read, dwords) != TCL_OK) return TCL_ERROR;
        device::print_block(interp, chunk.start, dwords, chip::dead_register);
        if (shell::output_was_quit()) return TCL_OK;
        os_if_poll_ctrl_c();
    }
    last = wanted;
    return TCL_OK;
}

int tcl_al_reg_write(Tcl_Interp* interp, args words, const reg_option& option) {
    uint32_t address, value;
    if (words.size() < 2) return shell::fail_args(interp, "reg write|iwrite|dwrite <addr> <value>");
    if (!get_register(interp, words[0], address)) return TCL_ERROR;
    if (!shell::number(interp, words[1], value)) return TCL_ERROR;
    return option.write(address, value) == 0 ? TCL_OK : fail_access(address);
}

int read_monitor(uint32_t address, uint32_t* value) {
    return dg_get_no_pci_mode() ? dg_reg_read_raw(address, value) : -1;
}

int write_monitor(uint32_t address, uint32_t value) {
    return dg_get_no_pci_mode() ? dg_reg_write_raw(address, value) : -1;
}

constexpr reg_option options[] = {{"read", tcl_al_reg_read, dg_reg_read, nullptr},
                                  {"iread", tcl_al_reg_read, dg_reg_read_indirect, nullptr},
                                  {"dread", tcl_al_reg_read, dg_reg_read_direct, nullptr},
                                  {"show", tcl_al_reg_show, dg_reg_read, nullptr},
                                  {"ishow", tcl_al_reg_show, dg_reg_read_indirect, nullptr},
                                  {"write", tcl_al_reg_write, nullptr, dg_reg_write},
                                  {"iwrite", tcl_al_reg_write, nullptr, dg_reg_write_indirect},
                                  {"dwrite", tcl_al_reg_write, nullptr, dg_reg_write_direct},
                                  {"cread", tcl_al_reg_read, read_monitor, nullptr},
                                  {"cwrite", tcl_al_reg_write, nullptr, write_monitor},
                                  {"cshow", tcl_al_reg_show, read_monitor, nullptr},
                                  {}};

}

int tcl_al_reg_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) return shell::fail_args(interp, "reg read|iread|dread|write|iwrite|dwrite|show|ishow <args>");

    const reg_option* const option = shell::find_row(interp, argv[1], options);
    return option ? option->run(interp, args(argv + 2, argv + argc), *option) : TCL_ERROR;
}
