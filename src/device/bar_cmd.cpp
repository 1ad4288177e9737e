// bar: the memory behind the BARs of the selected device.
#include "device/access.h"
#include "device/commands.h"
#include "device/device.h"
#include "device/show.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <string>
#include <vector>

namespace {

using device::args;

struct bar_option {
    const char* name;
    int (*run)(Tcl_Interp* interp, uint8_t bar, args words);
};

constexpr size_t most_values = 100;

constexpr bool is_width(int nbytes) { return nbytes == 1 || nbytes == 2 || nbytes == 4 || nbytes == 8; }

int read_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    int offset, nbytes;
    if (words.size() != 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> read <addr> <nbytes>");
    if (Tcl_GetIntFromObj(interp, words[0], &offset) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(interp, words[1], &nbytes) != TCL_OK) return TCL_ERROR;
    if (!is_width(nbytes)) {
        say("Bad format in nbytes, should be 1, 2 ,4 or 8\n");
        return TCL_ERROR;
    }

    uint64_t value = 0;
    const int status = dg_bar_read(bar, static_cast<uint32_t>(offset), static_cast<uint32_t>(nbytes), &value);
    if (status != 0) return device::print_status("Read operation failed", status);

    char text[20]; // all 64 bits, also where an integer of Tcl's would be negative
    snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
    Tcl_SetObjResult(interp, nbytes == 8 ? shell::text(text) : shell::hex(value));
    return TCL_OK;
}

int write_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    constexpr char expected[] = "bar <bar index: 0,1 or 2> write <addr> <value> <nbytes>";
    int offset, low, nbytes, high = 0;
    if (words.size() != 3 && words.size() != 4) return shell::fail_args(interp, expected);
    if (Tcl_GetIntFromObj(interp, words[0], &offset) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(interp, words[1], &low) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(interp, words[2], &nbytes) != TCL_OK) return TCL_ERROR;
    if (!is_width(nbytes)) {
        say("Bad format in nbytes, should be 1, 2, 4 or 8\n");
        return TCL_ERROR;
    }
    if (nbytes == 8) {
        if (words.size() != 4) return shell::fail_args(interp, expected);
        if (Tcl_GetIntFromObj(interp, words[3], &high) != TCL_OK) return TCL_ERROR;
    }

    const uint64_t value = uint64_t{static_cast<uint32_t>(high)} << 32 | static_cast<uint32_t>(low);
    const int status = dg_bar_write(bar, static_cast<uint32_t>(offset), static_cast<uint32_t>(nbytes), value);
    return status ? device::print_status("Write operation failed", status) : TCL_OK;
}

int show_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    static device::block last; // one for all BARs

    if (words.size() > 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> show <begin addr> <nbytes>");
    return device::show_block(interp, words, last, [bar](uint32_t offset, uint32_t* value) {
        uint64_t dword = 0;
        const int status = dg_bar_read(bar, offset, 4, &dword);
        *value = static_cast<uint32_t>(dword);
        return status;
    });
}

// A braced word counts as a list only after some list command took it for one: a typed text is refused.
int fill_bar(Tcl_Interp* interp, uint8_t bar, args words) {
    int offset, count;
    Tcl_Obj** values;
    if (words.size() < 2) return shell::fail_args(interp, "bar <bar index: 0,1 or 2> buffer <addr> <buffer list>");
    if (Tcl_GetIntFromObj(nullptr, words[0], &offset) != TCL_OK) return shell::fail(interp, "<addr> must be integer");
    if (words[1]->typePtr != Tcl_GetObjType("list")) return shell::fail(interp, "Expected data list\n");
    if (Tcl_ListObjGetElements(interp, words[1], &count, &values) != TCL_OK) return TCL_ERROR;

    const args data(values, static_cast<size_t>(count));
    if (data.size() > most_values) {
        return shell::fail(interp,
                           "At most " + std::to_string(most_values) + " values at once, got " + std::to_string(count));
    }

    std::vector<uint32_t> dwords;
    for (Tcl_Obj* const word : data) {
        int value;
        if (Tcl_GetIntFromObj(nullptr, word, &value) != TCL_OK) return shell::fail(interp, "<data> must be integer\n");
        dwords.push_back(static_cast<uint32_t>(value));
    }
    const int status = dg_bar_copy_buffer(bar, static_cast<uint32_t>(offset), dwords);
    return status ? device::print_status("Bar copy buffer operation failed", status) : TCL_OK;
}

constexpr bar_option options[] = {
    {"read", read_bar}, {"write", write_bar}, {"show", show_bar}, {"buffer", fill_bar}, {nullptr, nullptr}};

}

int tcl_al_bar_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr char expected[] = "bar <bar index: 0,1 or 2> read|write|show <args>";
    if (dg_get_no_pci_mode()) return shell::fail(interp, "No BAR access in no-PCI mode");
    if (argc < 3) return shell::fail_args(interp, expected);

    int bar, option;
    if (Tcl_GetIntFromObj(interp, argv[1], &bar) != TCL_OK) return TCL_ERROR;
    if (bar < 0 || bar > 2) return shell::fail_args(interp, expected);
    if (Tcl_GetIndexFromObjStruct(interp, argv[2], options, sizeof *options, "option", TCL_EXACT, &option) != TCL_OK)
        return TCL_ERROR;
    return options[option].run(interp, static_cast<uint8_t>(bar), args(argv + 3, argv + argc));
}
