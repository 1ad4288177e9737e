// The command `bar`: reads and writes the memory behind the BARs of the selected device.
#include "device/access.h"
#include "device/commands.h"
#include "device/commands/show.h"
#include "device/device.h"
#include "shell/print.h"
#include "shell/words.h"
#include <cinttypes>
#include <vector>

namespace {

using shell::args;

struct bar_option {
    const char* name;
    int (*run)(Tcl_Interp* interp, uint8_t bar, args words);
};

constexpr size_t most_values = 100;

constexpr bool is_width(uint32_t nbytes) { return nbytes == 1 || nbytes == 2 || nbytes == 4 || nbytes == 8; }

int read_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    uint32_t offset, nbytes;
    if (words.size() != 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> read <addr> <nbytes>");
    if (!shell::number(interp, words[0], offset)) return TCL_ERROR;
    if (!shell::number(interp, words[1], nbytes)) return TCL_ERROR;
    if (!is_width(nbytes)) {
        say("Bad format in nbytes, should be 1, 2 ,4 or 8\n");
        return TCL_ERROR;
    }

    uint64_t value = 0;
    const int status = dg_bar_read(bar, offset, nbytes, &value);
    if (status != 0) return device::print_status("Read operation failed", status);

    // A 64-bit value is returned as a text, because a Tcl integer would be negative if bit 63 is set.
    return nbytes == 8 ? shell::answer(interp, format("0x%" PRIx64, value)) : shell::answer(interp, shell::hex(value));
}

int write_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    constexpr char expected[] = "bar <bar index: 0,1 or 2> write <addr> <value> <nbytes>";
    uint32_t offset, low, nbytes, high = 0;
    if (words.size() != 3 && words.size() != 4) return shell::fail_args(interp, expected);
    if (!shell::number(interp, words[0], offset)) return TCL_ERROR;
    if (!shell::number(interp, words[1], low)) return TCL_ERROR;
    if (!shell::number(interp, words[2], nbytes)) return TCL_ERROR;
    if (!is_width(nbytes)) {
        say("Bad format in nbytes, should be 1, 2, 4 or 8\n");
        return TCL_ERROR;
    }
    if (nbytes == 8) {
        if (words.size() != 4) return shell::fail_args(interp, expected);
        if (!shell::number(interp, words[3], high)) return TCL_ERROR;
    }

    const uint64_t value = uint64_t{high} << 32 | low;
    const int status = dg_bar_write(bar, offset, nbytes, value);
    return status ? device::print_status("Write operation failed", status) : TCL_OK;
}

int show_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    static device::block last; // shared by all BARs

    if (words.size() > 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> show <begin addr> <nbytes>");
    return device::show_block(interp, words, last, [bar](uint32_t offset, uint32_t* value) {
        uint64_t dword = 0;
        const int status = dg_bar_read(bar, offset, 4, &dword);
        *value = static_cast<uint32_t>(dword);
        return status;
    });
}

// Writes a list of 32-bit words. The list must be a Tcl list object, as commands such as `list` return it. A list that
// is typed in braces is text, and is refused.
int fill_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    uint32_t offset;
    args data;
    if (words.size() < 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> buffer <addr> <buffer list>");
    if (!shell::number(nullptr, words[0], offset)) return shell::fail(interp, "<addr> must be integer");
    if (words[1]->typePtr != Tcl_GetObjType("list")) return shell::fail(interp, "Expected data list\n");
    if (!shell::elements(interp, words[1], data)) return TCL_ERROR;
    if (data.size() > most_values)
        return shell::fail(interp, format("At most %zu values at once, got %zu", most_values, data.size()));

    std::vector<uint32_t> dwords;
    for (Tcl_Obj* const word : data) {
        uint32_t value;
        if (!shell::number(nullptr, word, value)) return shell::fail(interp, "<data> must be integer\n");
        dwords.push_back(value);
    }
    const int status = dg_bar_copy_buffer(bar, offset, dwords);
    return status ? device::print_status("Bar copy buffer operation failed", status) : TCL_OK;
}

constexpr bar_option options[] = {
    {"read", read_bar}, {"write", write_bar}, {"show", show_bar}, {"buffer", fill_bar}, {}};

}

int tcl_al_bar_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr char expected[] = "bar <bar index: 0,1 or 2> read|write|show <args>";
    if (dg_get_no_pci_mode()) return shell::fail(interp, "No BAR access in no-PCI mode");
    if (argc < 3) return shell::fail_args(interp, expected);

    uint32_t bar;
    if (!shell::number(interp, argv[1], bar)) return TCL_ERROR;
    if (bar > 2) return shell::fail_args(interp, expected);
    const bar_option* const option = shell::find_row(interp, argv[2], options);
    return option ? option->run(interp, static_cast<uint8_t>(bar), args(argv + 3, argv + argc)) : TCL_ERROR;
}
