#include "device/selection.h"
#include "device/device.h"
#include "shell/display.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include "shell/util.h"
#include <charconv>
#include <string>

namespace {

// Whether DEVICE is a hidden device. DEVICE is a name such as "2" or "2.1".
bool is_hidden(std::string_view device) {
    uint32_t number = 0;
    std::from_chars(device.data(), device.data() + device.size(), number);
    const pci_dev_info_t* const selected = dg_dev_info_by_idx(number);
    return selected && selected->hidden;
}

// Returns a segment or a bus from the option -bus. If it can't be read, returns a number that no adapter has: otherwise
// a production run could program the wrong board.
uint32_t read_filter(Tcl_Obj* filters, int index, const char* what) {
    using device::any;
    constexpr uint32_t none = 0x10000; // greater than each segment and bus
    Tcl_Obj* word = nullptr;
    if (!filters || Tcl_ListObjIndex(nullptr, filters, index, &word) != TCL_OK || !word) return any;

    const std::string_view text = shell::view(word);
    if (text == "-1") return any;
    const bool looks_octal = text.size() > 1 && text[0] == '0' && text[1] != 'x';
    uint64_t value = 0;
    if (!text.empty() && !looks_octal && str_to_u64(text, 0, &value) == 0)
        return value < none ? static_cast<uint32_t>(value) : none;

    say("-bus: \"%s\" is no %s number (such as 59 or 0x3B), so no adapter is selected\n", Tcl_GetString(word), what);
    return none;
}

}

std::string device::name_of(uint32_t number, uint32_t vf) {
    return vf ? format("%u.%u", number, vf) : format("%u", number);
}

void set_tcl_prompt(Tcl_Interp* interp) {
    msg_printf(no_colour, print_inform, "#  set_tcl_prompt\n");

    const std::string name = shell::get(interp, "::current", "DEV");
    const char* mark = "";
    if (dg_get_no_pci_mode()) {
        mark = ".NO_PCI";
    } else if (is_hidden(name)) {
        mark = ".HIDDEN";
        dg_os_set_color(colour::hidden);
    } else {
        dg_os_reset_color();
    }

    Tcl_Obj* const words[] = {shell::text("puts"), shell::text("-nonewline"),
                              shell::text("tdwxmt " + name + mark + ":> ")};
    Tcl_SetVar2Ex(interp, "tcl_prompt1", nullptr, Tcl_NewListObj(std::size(words), words), TCL_GLOBAL_ONLY);
}

int do_select_device(Tcl_Interp* interp, uint32_t number) {
    if (shell::run(interp, {"device", std::to_string(number), "-no_display"}) == TCL_OK) return 0;

    msg_printf(colour::error, print_error,
               "\nWarning: experience the following error when executing device command:%s\n",
               Tcl_GetStringResult(interp));
    return 1;
}

int split_dev_arg(std::string_view text, uint32_t* device, uint32_t* function) {
    *device = *function = 0;
    const size_t dot = text.find('.');
    const bool readable = formats::decimal_number(text.substr(0, dot), *device) &&
                          (dot == std::string_view::npos || formats::decimal_number(text.substr(dot + 1), *function));
    if (readable && (*device != 0 || *function != 0)) return 0;

    say("Bad format in device argument\n");
    return 1;
}

void get_sel_bus(Tcl_Interp* interp, uint32_t* segment, uint32_t* bus) {
    Tcl_Obj* const selected = Tcl_GetVar2Ex(interp, "::sys", "SEL_BUS", TCL_GLOBAL_ONLY);
    *segment = read_filter(selected, 0, "segment");
    *bus = read_filter(selected, 1, "bus");
}
