#include "formats/text.h"
#include "registers/registers.h"
#include "registers/tables.h"
#include "shell/tcl.h"
#include <algorithm>
#include <span>
#include <string>

using namespace registers;

namespace {

void set_elements(Tcl_Interp* interp, std::span<const regmap_entry_t> entries) {
    for (const regmap_entry_t& entry : entries) {
        Tcl_SetVar2Ex(interp, pooled(entry.array), pooled(entry.name), shell::hex(entry.address), TCL_GLOBAL_ONLY);
    }
}

// Sets the variables for one field: NAME_MASK and NAME_SFT, or only NAME if the field is a single bit. Masks aren't
// shifted: they have their bits where the field is in the register.
void set_constant(Tcl_Interp* interp, const field_constant& field) {
    const std::string name = pooled(field.name);
    const uint32_t mask = mask_of(field.high, field.low);
    if (field.high == field.low) {
        Tcl_SetVar2Ex(interp, name.c_str(), nullptr, shell::hex(mask), TCL_GLOBAL_ONLY);
        return;
    }
    Tcl_SetVar2Ex(interp, (name + "_MASK").c_str(), nullptr, shell::hex(mask), TCL_GLOBAL_ONLY);
    Tcl_SetVar2Ex(interp, (name + "_SFT").c_str(), nullptr, Tcl_NewIntObj(field.low), TCL_GLOBAL_ONLY);
}

// Memories that have a word for each transmit ring, and that lie behind the first window of their block.
constexpr std::string_view memories_behind_window[] = {"TE_MBR_RING_INTER_HDR", "TE_BLD_MTU_SIZE", "TE_BLD_CTX"};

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

std::optional<std::vector<listed_row>> registers::rows_in_window(std::string_view block_name,
                                                                 chip_cfg::generation chip) {
    const std::span all(windows, window_count);
    const auto window = std::ranges::find_if(all, [&](const regdec_window_t& w) {
        return w.kind == window_kind::window && formats::same_letters(pooled(blocks[w.block].name), block_name);
    });
    if (window == all.end()) return std::nullopt;

    const uint32_t end = window + 1 == all.end() ? UINT32_MAX : window[1].start;
    const regdec_block_t& block = blocks[window->block];
    std::vector<listed_row> list;
    for (const regdec_reg_t& row : std::span(rows + block.rows, block.register_count + block.array_count)) {
        const std::string_view name = pooled(row.name);
        const bool is_inside = row.address >= window->start && row.address < end;
        if (!is_inside && !std::ranges::count(memories_behind_window, name)) continue;
        const uint32_t words = is_inside ? std::min(row.elements, (end - row.address) / 4) : row.elements;
        const row_kind& kind = row_kinds[row.kind];
        const char* const what = chip >= kind.since ? pooled(kind.what) : "";
        list.push_back({name, pooled(row.access), what, row.address, row.width, words});
    }
    return list;
}
