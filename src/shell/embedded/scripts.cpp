#include "shell/embedded/scripts.h"
#include "shell/held.h"
#include "shell/interp.h"
#include "shell/print.h"

namespace {

std::string place(const shell::embedded& script, int line) {
    return format("\n    (file \"%.150s\" line %d)", std::string(script.name).c_str(), line);
}

// Lets a `return` in a script end only the script, and not the code that has loaded it.
int end_of_return(Tcl_Interp* interp) {
    Tcl_Obj* const options = Tcl_GetReturnOptions(interp, TCL_RETURN);
    const shell::held key(shell::text("-level"));
    Tcl_Obj* value = nullptr;
    int level = 1;
    Tcl_DictObjGet(nullptr, options, key, &value);
    if (value) Tcl_GetIntFromObj(nullptr, value, &level);
    Tcl_DictObjPut(nullptr, options, key, Tcl_NewIntObj(level - 1));
    return Tcl_SetReturnOptions(interp, options);
}

}

int Tcl_SourceEmbeddedFile(Tcl_Interp* interp, const shell::embedded& script) {
    shell::run(interp, {"info", "script", script.name});
    int code = Tcl_EvalEx(interp, script.text.data(), static_cast<int>(script.text.size()), TCL_EVAL_GLOBAL);
    const int line = Tcl_GetErrorLine(interp);

    {
        const shell::kept_result of_script(interp, code);
        shell::run(interp, {"info", "script", ""});
    }
    Tcl_SetErrorLine(interp, line);

    if (code == TCL_RETURN) code = end_of_return(interp);
    if (code == TCL_ERROR) Tcl_AddErrorInfo(interp, place(script, line).c_str());
    return code;
}

void tcl_al_load_scripts(Tcl_Interp* interp, std::span<const shell::embedded> scripts,
                         bool (*data)(Tcl_Interp*, std::string_view name)) {
    for (const shell::embedded& script : scripts) {
        if (script.text.empty() && data(interp, script.name)) continue;
        if (Tcl_SourceEmbeddedFile(interp, script) == TCL_OK) continue;
        shell::complain(shell::error_text(interp) + place(script, Tcl_GetErrorLine(interp)) + "\n");
    }
}
