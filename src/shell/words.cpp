#include "shell/words.h"
#include "shell/print.h"

namespace shell {

int dispatch(Tcl_Interp* interp, args words, const option* table, const char* expected) {
    if (words.empty()) return fail_args(interp, expected);
    const option* const chosen = find_row(interp, words[0], table);
    if (!chosen) return TCL_ERROR;

    const args rest = words.subspan(1);
    const bool too_many = chosen->most != many && rest.size() > chosen->most;
    if (rest.size() < chosen->least || too_many) return fail_args(interp, chosen->expected);
    return chosen->run(interp, rest);
}

bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value) {
    // The result of `~0xffffffff` in Tcl. Its lower 32 bits are 0, but Tcl_GetIntFromObj refuses it.
    constexpr Tcl_WideInt complement_of_ones = ~Tcl_WideInt{UINT32_MAX};
    int integer = 0;
    Tcl_WideInt wide;
    const bool is_zero = Tcl_GetWideIntFromObj(nullptr, word, &wide) == TCL_OK && wide == complement_of_ones;
    if (!is_zero && Tcl_GetIntFromObj(interp, word, &integer) != TCL_OK) return false;
    value = static_cast<uint32_t>(integer);
    return true;
}

bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most) {
    Tcl_WideInt integer;
    if (Tcl_GetWideIntFromObj(interp, word, &integer) != TCL_OK) return false;
    if (integer < least || integer > most) {
        if (interp) fail(interp, format("expected %u to %u but got \"%s\"", least, most, Tcl_GetString(word)));
        return false;
    }
    value = static_cast<uint32_t>(integer);
    return true;
}

bool elements(Tcl_Interp* interp, Tcl_Obj* list, args& words) {
    int count;
    Tcl_Obj** first;
    if (Tcl_ListObjGetElements(interp, list, &count, &first) != TCL_OK) return false;
    words = {first, static_cast<size_t>(count)};
    return true;
}

int call(Tcl_Interp* interp, const char* procedure, args words) {
    Tcl_Obj* const command = Tcl_NewListObj(static_cast<int>(words.size()), words.data());
    Tcl_Obj* const name = text(procedure);
    Tcl_ListObjReplace(nullptr, command, 0, 0, 1, &name);
    return Tcl_EvalObjEx(interp, command, TCL_EVAL_DIRECT);
}

int answer(Tcl_Interp* interp, Tcl_Obj* result) {
    Tcl_SetObjResult(interp, result);
    return TCL_OK;
}

int answer(Tcl_Interp* interp, std::string_view result) { return answer(interp, text(result)); }

int answer_number(Tcl_Interp* interp, int64_t number) { return answer(interp, Tcl_NewWideIntObj(number)); }

}
