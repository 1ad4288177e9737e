// The options of `lmdev` that program the classification engine.
#include "device/access.h"
#include "device/device.h"
#include "driver/commands/lmdev.h"
#include "driver/filters.h"
#include "host/console.h"
#include "shell/print.h"
#include <algorithm>

namespace {

using driver::rule;
using shell::args;

constexpr std::string_view sides[] = {"rx", "tx"};           // by classify::engine
constexpr std::string_view lookups[] = {"EM", "TCAM", "SP"}; // by classify::lookup_kind
constexpr std::string_view record_formats[] = {"fmt_0",    "fmt_1",  "fmt_2", "fmt_3", "fmt_4",
                                               "fmt_full", "fmt_mg", "fmt_5", "fmt_6"}; // by classify::act_format

template <class Choice> bool find(std::span<const std::string_view> names, Tcl_Obj* word, Choice& choice) {
    const auto found = std::ranges::find(names, shell::view(word));
    if (found != names.end()) choice = static_cast<Choice>(found - names.begin());
    return found != names.end();
}

int refuse(Tcl_Interp* interp, const char* what, Tcl_Obj* word, const char* supported) {
    return shell::fail(interp, format("Failed to %s: %s\nOnly support %s", what, Tcl_GetString(word), supported));
}

bool parse_side(Tcl_Interp* interp, Tcl_Obj* word, classify::engine& side) {
    if (find(sides, word, side)) return true;
    refuse(interp, "format string", word, "<tx | rx >");
    return false;
}

bool is_switch(Tcl_Obj* word) { return shell::view(word) == "enable" || shell::view(word) == "disable"; }
bool is_mac(std::string_view name) { return name == "mac" || name == "t_mac"; }
bool no_address(std::string_view) { return false; }

// Reads the rules of a filter. Each rule is a list of a field's name and its value, such as {svif 4}. If a rule has no
// value, it gets the number from the rule before it.
bool parse_rules(Tcl_Interp* interp, args pairs, bool (*is_address)(std::string_view), std::vector<rule>& rules) {
    uint32_t value = 0;
    for (Tcl_Obj* const pair : pairs) {
        args words;
        if (!shell::elements(interp, pair, words)) return false;
        if (words.size() > 2) {
            shell::fail(interp, format("bad rule \"%s\": should be {name value}", Tcl_GetString(pair)));
            return false;
        }

        const char* const name = words.empty() ? "" : Tcl_GetString(words[0]);
        if (words.size() > 1 && !is_address(name) && !shell::number(interp, words[1], value)) return false;
        rules.push_back({name, words.size() > 1 ? Tcl_GetString(words[1]) : "", value});
    }
    return true;
}

// Calls TAKE for each rule, and stops at the first rule that TAKE refuses.
int stage(Tcl_Interp* interp, const char* failure, std::span<const rule> rules,
          const std::function<int(lm_device&, const rule&)>& take) {
    return driver::apply(interp, failure, [&](lm_device& device) {
        return std::ranges::all_of(rules, [&](const rule& each) { return take(device, each) == 0; }) ? 0 : -1;
    });
}

// Writes a filter into the chip. A filter stays there when the driver is unloaded, and would take frames from the next
// run. So the command UNDO deletes the filter when the tool ends.
int write_filter(Tcl_Interp* interp, const char* failure, const std::string& undo,
                 const std::function<int(lm_device&)>& write) {
    const host::hold_ctrl_c until_undo_is_stored;
    const int status = driver::apply_to_chip(interp, failure, write);
    return status == TCL_OK ? shell::run(interp, {"ts_at_end", undo}) : status;
}

}

int driver::set_act_rec(Tcl_Interp* interp, args words) {
    constexpr char not_set[] = "Failed to use dg_lmdev_set_action_record";
    classify::engine side;
    if (words.size() < 2) return show_usage("set_act_rec");
    if (!parse_side(interp, words[0], side)) return TCL_ERROR;
    if (is_switch(words[1])) {
        return apply_to_chip(interp, not_set, [&](lm_device& device) {
            return um_set_action_record(device, side, classify::fmt_0, 0, {Tcl_GetString(words[1]), "", 0});
        });
    }

    classify::act_format layout;
    uint32_t index;
    std::vector<rule> rules;
    if (words.size() < 4) return show_usage("set_act_rec");
    if (!shell::number(interp, words[2], index)) return TCL_ERROR;
    if (!find(record_formats, words[1], layout))
        return refuse(interp, "format string", words[1], "<fmt_0|fmt_1|fmt_2|fmt_3|fmt_4|fmt_5|fmt_6|fmt_full|fmt_mg>");
    if (!parse_rules(interp, words.subspan(3), no_address, rules)) return TCL_ERROR;

    if (const uint32_t last = layout == classify::fmt_mg ? 127 : 255; index > last)
        say("The number of the record must be from 0 to %u\n", last);
    const auto clear = [&](lm_device& device) { um_clear_action_record(device, side, layout); };
    const auto set = [&](lm_device& device, const rule& r) {
        return um_set_action_record(device, side, layout, index, r);
    };
    if (change(interp, "Failed to use dg_lmdev_clear_action_record", clear) != TCL_OK) return TCL_ERROR;
    if (stage(interp, not_set, rules, set) == TCL_OK &&
        apply_to_chip(interp, "Failed to use dg_lmdev_active_action_record", [&](lm_device& device) {
            return um_active_action_record(device, side, layout, index);
        }) == TCL_OK)
        return TCL_OK;
    clear(*device::selected()); // otherwise the next load would use the refused values
    return TCL_ERROR;
}

int driver::set_l2_filter(Tcl_Interp* interp, args words) {
    classify::engine side;
    uint32_t index;
    std::vector<rule> rules;
    if (words.size() < 3) return show_usage("set_l2_filter");
    if (!parse_side(interp, words[0], side) || !shell::number(interp, words[1], index) ||
        !parse_rules(interp, words.subspan(2), is_mac, rules))
        return TCL_ERROR;

    cfa_l2_filter_t filter;
    const auto set = [&](lm_device& device, const rule& r) { return um_set_l2ctxt_filter(device, filter, r); };
    if (stage(interp, "Failed to use dg_lmdev_set_l2ctxt_filter", rules, set) != TCL_OK) return TCL_ERROR;
    return write_filter(interp, "Failed to use dg_lmdev_active_l2ctxt_filter",
                        format("lmdev set_l2_filter %s %u {svif 255}", Tcl_GetString(words[0]), index),
                        [&](lm_device& device) { return um_active_l2ctxt_filter(device, side, filter, index); });
}

int driver::set_veb_filter(Tcl_Interp* interp, args words) {
    veb_filter filter;
    const auto set = [&](lm_device& device, const rule& r) { return um_set_veb_l2ctxt_filter(device, filter, r); };
    if (!words.empty() && is_switch(words[0])) {
        return apply_to_chip(interp, "Failed to use tcl_al_lmdev_set_veb_l2ctxt_filter", [&](lm_device& device) {
            return set(device, {Tcl_GetString(words[0]), "", 0});
        });
    }

    uint32_t index;
    std::vector<rule> rules;
    if (words.size() < 2) return show_usage("set_veb_filter");
    if (!shell::number(interp, words[0], index) || !parse_rules(interp, words.subspan(1), is_mac, rules))
        return TCL_ERROR;

    const auto clear = [&](lm_device&) { filter = {}; };
    if (change(interp, "Failed to use dg_lmdev_clear_veb_l2ctxt_filter", clear) != TCL_OK) return TCL_ERROR;
    if (stage(interp, "Failed to use dg_lmdev_set_veb_l2ctxt_filter", rules, set) != TCL_OK) return TCL_ERROR;
    return write_filter(interp, "Failed to use dg_lmdev_active_veb_l2ctxt_filter",
                        format("lmdev set_veb_filter %u {dst_bmp 0}", index),
                        [&](lm_device& device) { return um_active_veb_l2ctxt_filter(device, filter, index); });
}

int driver::build_key(Tcl_Interp* interp, args words) {
    classify::engine side;
    classify::lookup_kind kind;
    if (words.size() < 4 || !find(sides, words[0], side) || !find(lookups, words[1], kind))
        return show_usage("build_key");

    uint32_t key_id, index;
    std::vector<rule> rules;
    if (!shell::number(interp, words[2], key_id) || !shell::number(interp, words[3], index) ||
        !parse_rules(interp, words.subspan(4), is_key_address, rules))
        return TCL_ERROR;
    if (rules.empty()) return TCL_OK;

    // A key is written together with the next filter. Without a loaded driver, that would be the first filter after the
    // next load, which may have nothing to do with this key.
    const lm_device* const selected = device::selected();
    if (selected && selected->state == drv_state::setup)
        return shell::fail(interp, "Refused: load the driver first (driver load)");

    constexpr char not_built[] = "Failed to use tcl_al_lmdev_build_key";
    const auto add = [&](lm_device& device, const rule& r) {
        return um_build_key(device, side, kind, static_cast<uint8_t>(key_id), index, r);
    };
    if (stage(interp, not_built, rules, add) != TCL_OK) return TCL_ERROR;
    return device::answers() ? TCL_OK : shell::fail(interp, not_built);
}

int driver::set_profile(Tcl_Interp* interp, args words) {
    classify::engine side;
    if (words.size() != 5 || !find(sides, words[0], side)) return show_usage("set_profile");

    uint8_t bytes[4];
    for (size_t i = 0; i < std::size(bytes); ++i) {
        uint32_t value;
        if (!shell::number(interp, words[1 + i], value)) return TCL_ERROR;
        bytes[i] = static_cast<uint8_t>(value);
    }
    return apply_to_chip(interp, "Failed to use tcl_al_lmdev_set_profile", [&](lm_device& device) {
        um_set_profile(device, side, {bytes[0], bytes[1], bytes[2], bytes[3]});
        return 0;
    });
}

int driver::set_eem_filter(Tcl_Interp* interp, args words) {
    constexpr struct {
        const char* name;
        uint32_t last;
        const char* supported;
    } limits[] = {{"Flow counts", 12, "0 to 12 for 32K,64K,128K,...,128M"},
                  {"KEY Size", 1, "0 | 1:  0: 64Byte ; 1: 32Byte"},
                  {"eem resc", 1, "0 | 1:  0: PF[4]=0 ; 1: PF[4]=1"}};
    const args given = words.subspan(2);
    uint32_t codes[std::size(limits)] = {};
    for (size_t i = 0; i < given.size(); ++i) {
        if (!shell::number(interp, given[i], codes[i])) return TCL_ERROR;
        if (codes[i] > limits[i].last) return refuse(interp, limits[i].name, given[i], limits[i].supported);
    }

    classify::engine side;
    if (!parse_side(interp, words[0], side)) return TCL_ERROR;
    if (!is_switch(words[1])) return TCL_OK;

    std::optional<chip::eem_resource> shape;
    if (shell::view(words[1]) == "enable") shape = {.short_keys = codes[1] != 0, .flow_counts = codes[0]};
    return apply_to_chip(interp, "Failed to use tcl_al_lmdev_set_eem_filter",
                         [&](lm_device& device) { return um_set_eem_filter(device, side, codes[2], shape); });
}

int driver::set_cfa_nat(Tcl_Interp* interp, args words) {
    classify::engine side;
    uint32_t port, index;
    if (!shell::number(interp, words[3], port) || !shell::number(interp, words[4], index)) return TCL_ERROR;
    if (port > UINT16_MAX) return refuse(interp, "TCP port", words[3], "0to 0xffff");
    if (!parse_side(interp, words[0], side)) return TCL_ERROR;

    return apply_to_chip(interp, "Failed to use dg_lmdev_set_cfa_eem_key", [&](lm_device& device) {
        return um_set_cfa_eem_key(device, side, Tcl_GetString(words[1]), Tcl_GetString(words[2]),
                                  static_cast<uint16_t>(port), index);
    });
}
