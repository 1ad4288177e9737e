#include "shell/embedded/scripts.h"
#include "shell/interp.h"
#include "shell/print.h"

namespace {

// A `return` in a script ends the script, not its caller.
int end_of_return(Tcl_Interp* interp) {
    Tcl_Obj* const options = Tcl_GetReturnOptions(interp, TCL_RETURN);
    Tcl_Obj* const key = shell::text("-level");
    Tcl_IncrRefCount(key);
    Tcl_Obj* value = nullptr;
    int level = 1;
    Tcl_DictObjGet(nullptr, options, key, &value);
    if (value) Tcl_GetIntFromObj(nullptr, value, &level);
    Tcl_DictObjPut(nullptr, options, key, Tcl_NewIntObj(level - 1));
    Tcl_DecrRefCount(key);
    return Tcl_SetReturnOptions(interp, options);
}

}

int Tcl_SourceEmbeddedFile(Tcl_Interp* interp, const shell::embedded& script) {
    const std::string name(script.name);
    shell::run(interp, {"info", "script", name});
    int code = Tcl_EvalEx(interp, script.text.data(), static_cast<int>(script.text.size()), TCL_EVAL_GLOBAL);
    const int line = Tcl_GetErrorLine(interp);

    Tcl_InterpState state = Tcl_SaveInterpState(interp, code);
    shell::run(interp, {"info", "script", ""});
    code = Tcl_RestoreInterpState(interp, state);
    Tcl_SetErrorLine(interp, line);

    if (code == TCL_RETURN) code = end_of_return(interp);
    if (code == TCL_ERROR) {
        Tcl_AppendObjToErrorInfo(interp, Tcl_ObjPrintf("\n    (file \"%.150s\" line %d)", name.c_str(), line));
    }
    return code;
}

void tcl_al_load_scripts(Tcl_Interp* interp, std::span<const shell::embedded> scripts,
                         bool (*data)(Tcl_Interp*, std::string_view name)) {
    for (const shell::embedded& script : scripts) {
        if (script.text.empty() && data(interp, script.name)) continue;
        if (Tcl_SourceEmbeddedFile(interp, script) == TCL_OK) continue;
        shell::complain(shell::error_text(interp) + "\n    (file \"" + std::string(script.name) + "\" line " +
                        std::to_string(Tcl_GetErrorLine(interp)) + ")\n");
    }
}
