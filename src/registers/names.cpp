#include "registers/registers.h"
#include "registers/tables.h"
#include <algorithm>
#include <charconv>
#include <span>
#include <string>
#include <tcl.h>

using namespace registers;

namespace {

Tcl_Obj* hex_text(uint32_t number) {
    char text[10] = "0x";
    const char* const end = std::to_chars(text + 2, std::end(text), number, 16).ptr;
    return Tcl_NewStringObj(text, static_cast<int>(end - text));
}

void set_elements(Tcl_Interp* interp, std::span<const regmap_entry_t> entries) {
    for (const regmap_entry_t& entry : entries) {
        Tcl_SetVar2Ex(interp, pooled(entry.array), pooled(entry.name), hex_text(entry.address), TCL_GLOBAL_ONLY);
    }
}

// Both the mask and the single bit stand where the field lies in the register.
void set_constant(Tcl_Interp* interp, const field_constant& field) {
    const std::string name = pooled(field.name);
    const uint32_t mask = (0xffffffff >> (31 - field.high + field.low)) << field.low;
    if (field.high == field.low) {
        Tcl_SetVar2Ex(interp, name.c_str(), nullptr, hex_text(mask), TCL_GLOBAL_ONLY);
        return;
    }
    Tcl_SetVar2Ex(interp, (name + "_MASK").c_str(), nullptr, hex_text(mask), TCL_GLOBAL_ONLY);
    Tcl_SetVar2Ex(interp, (name + "_SFT").c_str(), nullptr, Tcl_NewIntObj(field.low), TCL_GLOBAL_ONLY);
}

}

void regmap_init_pcie_array(Tcl_Interp* interp) {
    set_elements(interp, {regmap_pcie_entries, regmap_pcie_entries_count});
}

void regmap_init_blk_arrays(Tcl_Interp* interp) {
    set_elements(interp, {regmap_entries, regmap_entries_count});
    Tcl_SetVar2(interp, "BLK_LIST", nullptr, pooled(block_list), TCL_GLOBAL_ONLY);
}

bool registers::set_field_constants(Tcl_Interp* interp, std::string_view script) {
    const std::span scripts(constants_scripts, constants_script_count);
    const auto found = std::ranges::find(scripts, script, [](const constants_script& s) { return pooled(s.name); });
    if (found == scripts.end()) return false;

    for (const field_constant& field : std::span(field_constants + found->first, found->count)) {
        set_constant(interp, field);
    }
    return true;
}
