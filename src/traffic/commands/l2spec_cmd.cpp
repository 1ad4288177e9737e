// The command l2spec: makes a packet spec, changes its attributes, and shows them.
#include "shell/print.h"
#include "traffic/commands/commands.h"
#include "traffic/commands/objects.h"

namespace {

using namespace traffic;
using shell::args;

int refuse(Tcl_Interp* interp, Tcl_Obj* word, const char* what) {
    return shell::fail(interp, format("%s is not %s", Tcl_GetString(word), what));
}

int generate(Tcl_Interp* interp, args words) {
    Tcl_Obj* const spec = new_spec_object();
    return words.empty() ? shell::answer(interp, spec) : answer_and_set(interp, spec, words[0]);
}

int dump(Tcl_Interp* interp, args words) {
    const l2_spec_t* spec = spec_in(words[0]);
    if (Tcl_Obj* const value = spec ? nullptr : Tcl_GetVar2Ex(interp, Tcl_GetString(words[0]), nullptr, 0))
        spec = spec_in(value);
    if (!spec) return refuse(interp, words[0], "an L2Spec object");
    return answer_fields(interp, l2_main_convert_spec_to_list(*spec), words.size() > 1 ? words[1] : nullptr);
}

// Runs the Tcl command `array OPTION NAME`, with the caller's variables.
bool ask_array(Tcl_Interp* interp, const char* option, Tcl_Obj* name) {
    Tcl_Obj* const words[] = {shell::text("::array"), shell::text(option), shell::text(shell::view(name))};
    return Tcl_EvalObjEx(interp, Tcl_NewListObj(std::size(words), words), 0) == TCL_OK;
}

bool names_array(Tcl_Interp* interp, Tcl_Obj* word) {
    return ask_array(interp, "exists", word) && shell::view(Tcl_GetObjResult(interp)) == "1";
}

int tcl_al_l2spec_apply_pairs(Tcl_Interp* interp, Tcl_Obj* object, const list_view& list) {
    Tcl_ResetResult(interp);
    const args pairs = list.elements();
    if (pairs.empty()) {
        say("Bad assoc array or with zero entry\n");
        return TCL_ERROR;
    }
    l2_spec_t* const spec = spec_in(object); // a trace on the array may have changed the value
    if (!spec) {
        say("Can't override a non-L2spec object\n");
        return TCL_ERROR;
    }
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
        if (!l2_main_set_spec_attr(*spec, Tcl_GetString(pairs[i]), Tcl_GetString(pairs[i + 1]))) return TCL_ERROR;
    }
    return TCL_OK;
}

int update(Tcl_Interp* interp, args words) {
    if (!spec_in(words[0])) return refuse(interp, words[0], "an L2Spec object");

    const list_view list(words[1]);
    const bool has_pair = list.elements().size() > 1;
    if (!has_pair && names_array(interp, words[1])) {
        if (!ask_array(interp, "get", words[1])) return TCL_ERROR;
        return tcl_al_l2spec_apply_pairs(interp, words[0], list_view(Tcl_GetObjResult(interp)));
    }
    if (!has_pair && !is_list_object(words[1])) return refuse(interp, words[1], "an assoc array");
    return tcl_al_l2spec_apply_pairs(interp, words[0], list);
}

constexpr shell::option options[] = {
    {"gen", generate, 0, 1, "[objName]"},
    {"dump", dump, 1, 2, "SpecObj [arrayName]"},
    {"update", update, 2, 2, "[assocArray]"},
    {},
};

}

int tcl_al_l2spec_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const args command(argv, argv + argc);
    const shell::option* const chosen = find_option(interp, command, options, "option=(gen|dump) arg...");
    return chosen ? run_option(interp, command, *chosen) : TCL_ERROR;
}
