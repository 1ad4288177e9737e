#include "tool/options.h"
#include "device/device.h"

namespace {

constexpr size_t longest_value = 79;

// Sets the filter for the bus from "BUS" or "SEGMENT:BUS".
void set_bus(Tcl_Interp* interp, std::string_view text) {
    const size_t colon = text.find(':');
    Tcl_Obj* const filters[] = {shell::text(colon == text.npos ? "0" : text.substr(0, colon)),
                                shell::text(colon == text.npos ? text : text.substr(colon + 1))};
    Tcl_SetVar2Ex(interp, "::sys", "SEL_BUS", Tcl_NewListObj(2, filters), TCL_GLOBAL_ONLY);
}

}

void scan_args_no_pci(Tcl_Interp* interp, std::span<char* const> words) {
    for (const std::string_view word : words) {
        if (word == "-no_pci") {
            dg_set_no_pci_mode();
            shell::set(interp, "::sys", "NO_PCI", "1");
        }
        if (word == "-noinit") shell::set(interp, "::sys", "DO_DEF_SEL", "0");
    }
}

void tcl_main_parse_args(Tcl_Interp* interp, std::span<char* const> words) {
    set_bus(interp, "-1:-1");
    std::string arguments;
    for (size_t i = 0; i + 1 < words.size(); ++i) {
        const std::string_view word = words[i];
        if (word.starts_with("-arg")) {
            arguments = words[++i];
            while (i + 1 < words.size() && words[i + 1][0] != '-') arguments.append(" ").append(words[++i]);
        } else if (word.starts_with("-bus")) {
            set_bus(interp, std::string_view(words[++i]).substr(0, longest_value));
        }
    }
    size_t length = std::min(arguments.size(), longest_value);
    // don't cut a UTF-8 character in two
    while (length < arguments.size() && (arguments[length] & 0xC0) == 0x80) --length;
    shell::set(interp, "::sys", "ARGS", std::string_view(arguments).substr(0, length));
}
