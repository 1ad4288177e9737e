// The options of `lmdev` for the number of rings, their groups, their entries and their pages.
#include "driver/commands/lmdev.h"
#include "driver/config.h"
#include "shell/print.h"
#include <algorithm>

namespace {

using shell::args;

bool parse_rings(Tcl_Interp* interp, Tcl_Obj* list, std::vector<uint32_t>& rings) {
    args words;
    return shell::elements(interp, list, words) &&
           std::ranges::all_of(words, [&](Tcl_Obj* word) { return shell::number(interp, word, rings.emplace_back()); });
}

bool parse_ring_kind(Tcl_Interp* interp, Tcl_Obj* word, chip::ring_kind& kind) {
    constexpr std::string_view kinds[] = {"tx", "rx", "cmp", "agg"};
    const auto found = std::ranges::find(kinds, shell::view(word));
    kind = static_cast<chip::ring_kind>(found - kinds);
    if (found != std::end(kinds)) return true;

    shell::fail(interp,
                format("Failed parsing string: %s\nValid optons are < tx | rx | cmp | agg >\n", Tcl_GetString(word)));
    return false;
}

// Changes the size of a ring. IF_INVALID is the error message if the ring can't have this size, and OTHERWISE the one
// for any other failure.
int change_geometry(Tcl_Interp* interp, const char* if_invalid, const char* otherwise,
                    const std::function<int(lm_device&)>& change) {
    int status = 0;
    const int code = driver::apply(interp, otherwise, [&](lm_device& device) { return status = change(device); });
    return status == driver::invalid ? shell::fail(interp, if_invalid) : code;
}

int read_bd_info(Tcl_Interp* interp, Tcl_Obj* word, driver::bd_info& info) {
    chip::ring_kind kind;
    if (!parse_ring_kind(interp, word, kind)) return TCL_ERROR;

    return driver::apply(interp, "Failed getting bd info", [&](lm_device& device) {
        info = um_get_bd_info(device, kind, 0);
        const char* const name = Tcl_GetString(word);
        msg_printf(no_colour, print_inform, "lmdev_get_num_bd %s ring depth=%d num_bd %d\n", name, info.depth,
                   info.num_bd);
        msg_printf(no_colour, print_inform, "lmdev_get_num_bd %s ring pagesize=0x%x page_cnt %d\n", name,
                   info.page_size, info.page_cnt);
        return 0;
    });
}

}

namespace driver {

int set_ring(Tcl_Interp* interp, args words) {
    uint32_t count;
    if (!shell::number(nullptr, words[1], count))
        return shell::fail_args(interp, "set_ring <chain_type> <chip_ring_index>");
    return apply(interp, "Failed to use dg_set_lmdev_ring_num",
                 [&](lm_device& device) { return um_set_lmdev_ring_num(device, shell::view(words[0]), count); });
}

int get_ring(Tcl_Interp* interp, args words) {
    return apply(interp, "Failed to use dg_get_lmdev_ring_list", [&](lm_device& device) {
        const auto ids = um_get_lmdev_ring_list(device, shell::view(words[0]));
        if (!ids) return -1;

        std::string text = format("{%zu} {", ids->size());
        for (const uint16_t id : *ids) text += format(" %d", id);
        return shell::answer(interp, text + " }");
    });
}

// Assigns rings to a completion ring, which then reports their frames. The user gives a list of transmit rings, a list
// of receive rings, and the number of the completion ring. Instead of the two lists, the user can give one list that
// contains two lists. Then the first inner list is used for both the transmit and the receive rings.
int grp_ring(Tcl_Interp* interp, args words) {
    std::vector<uint32_t> tx, rx;
    if (words.size() == 3) {
        if (!parse_rings(interp, words[0], tx) || !parse_rings(interp, words[1], rx)) return TCL_ERROR;
        tx.resize(std::min(tx.size(), rx.size()));
    } else {
        args pair;
        if (!shell::elements(interp, words[0], pair)) return TCL_ERROR;
        if (pair.size() != 2) return shell::fail_args(interp, "grp_ring <List_Obj> <COMP Ring Index>");
        if (!parse_rings(interp, pair[0], tx)) return TCL_ERROR;
        rx = tx;
    }

    uint32_t slot;
    if (!shell::number(interp, words.back(), slot)) return TCL_ERROR;
    return apply(interp, "Failed to use dg_set_lmdev_ring_grp",
                 [&](lm_device& device) { return um_set_lmdev_ring_grp(device, tx, rx, slot); });
}

int show_grp_ring(Tcl_Interp* interp, args words) {
    constexpr char failure[] = "Failed to use dg_get_lmdev_ring_grp";
    if (words.empty()) {
        return apply(interp, failure, [&](lm_device& device) {
            const uint32_t slots = std::min(std::ranges::max(device.settings.cag_ring_cnt), chip::most_rings);
            std::string text;
            for (uint32_t slot = 0; slot < slots; ++slot)
                text += format("COMP#%d:%s\n", slot, um_get_lmdev_ring_grp(device, slot)->c_str());
            return shell::answer(interp, text);
        });
    }

    uint32_t slot;
    if (!shell::number(interp, words[0], slot)) return TCL_ERROR;
    return apply(interp, failure, [&](lm_device& device) {
        const auto text = um_get_lmdev_ring_grp(device, slot);
        return text ? shell::answer(interp, *text) : -1;
    });
}

int set_bd_depth(Tcl_Interp* interp, args words) {
    std::array<uint8_t, 4> depths;
    for (size_t i = 0; i < depths.size(); ++i) {
        uint32_t depth;
        if (!shell::number(interp, words[i], depth)) return TCL_ERROR;
        if (depth > 1) return shell::fail(interp, "Invalid argument, must be 0 or 1.");
        depths[i] = static_cast<uint8_t>(depth);
    }
    msg_printf(no_colour, print_inform, "Setting device BD depths to %d/%d/%d/%d\n", depths[0], depths[1], depths[2],
               depths[3]);
    return apply(interp, "Can't set BD depth, driver already loaded?",
                 [&](lm_device& device) { return um_set_bd_depth(device, depths); });
}

int num_bd(Tcl_Interp* interp, args words) {
    if (words.size() == 1) {
        bd_info info;
        if (read_bd_info(interp, words[0], info) != TCL_OK) return TCL_ERROR;
        return shell::answer_number(interp, info.num_bd);
    }

    chip::ring_kind kind;
    uint32_t count;
    if (!parse_ring_kind(interp, words[0], kind) || !shell::number(interp, words[1], count)) return TCL_ERROR;
    if (count != 0)
        msg_printf(no_colour, print_inform, "lmdev_set_num_bd %s ring num_bd %d\n", Tcl_GetString(words[0]), count);
    return change_geometry(interp, "Valid only with BD PTE depth 0", "Can't set bd info, driver already loaded?\n",
                           [&](lm_device& device) { return um_set_num_bd(device, kind, count); });
}

int set_bd_pagesize(Tcl_Interp* interp, args words) {
    constexpr uint32_t sizes[] = {512, 2048, 4096, 8192};
    chip::ring_kind kind;
    uint32_t size;
    if (!parse_ring_kind(interp, words[0], kind) || !shell::number(interp, words[1], size)) return TCL_ERROR;

    const char* const name = Tcl_GetString(words[0]);
    if (std::ranges::count(sizes, size) == 0)
        return shell::fail(interp,
                           format("lmdev_set_bd: %sring pagesize %s is invalid\n", name, Tcl_GetString(words[1])));
    msg_printf(no_colour, print_inform, "lmdev_set_bd %s rings page_size %d\n", name, size);
    return change_geometry(interp, "Valid only with BD PTE depth 1", "Can't set bd info, driver already loaded?",
                           [&](lm_device& device) { return um_set_bd_pagesize(device, kind, size); });
}

int get_bd_info(Tcl_Interp* interp, args words) {
    bd_info info;
    if (read_bd_info(interp, words[0], info) != TCL_OK) return TCL_ERROR;
    return shell::answer(interp,
                         format("{ %s } {{ depth %d } { numbd %d } { pgsz 0x%x } { pgcnt %d }}",
                                Tcl_GetString(words[0]), info.depth, info.num_bd, info.page_size, info.page_cnt));
}

int num_desc(Tcl_Interp* interp, args words) {
    chip::ring_kind kind;
    uint32_t ring, count;
    if (!parse_direction(interp, words[0], kind) || !shell::number(interp, words[1], ring)) return TCL_ERROR;
    if (words.size() == 2) {
        return apply(interp, "Can't get num desc\n", [&](lm_device& device) {
            return um_get_num_desc(device, kind, ring, count) == 0 ? shell::answer_number(interp, count) : -1;
        });
    }

    if (!shell::number(interp, words[2], count)) return TCL_ERROR;
    msg_printf(no_colour, print_inform, "Limiting number of desc on %s direction %d ring to %d\n",
               Tcl_GetString(words[0]), ring, count);
    return apply(interp, "Can't set num desc, driver already loaded?\n",
                 [&](lm_device& device) { return um_set_num_desc(device, kind, ring, count); });
}

}
