#include "shell/loop.h"
#include "shell/editor.h"
#include "shell/interp.h"
#include "shell/print.h"

namespace {

constexpr int longest_line = 1024;

bool is_interactive(Tcl_Interp* interp) {
    const char* value = Tcl_GetVar(interp, "tcl_interactive", TCL_GLOBAL_ONLY);
    return value && std::string_view(value) == "1";
}

void prompt(Tcl_Interp* interp, bool partial) {
    if (!is_interactive(interp)) return;
    const char* value = Tcl_GetVar(interp, partial ? "tcl_prompt2" : "tcl_prompt1", TCL_GLOBAL_ONLY);
    if (value) {
        const std::string script = value; // it may set its own variable
        if (Tcl_EvalEx(interp, script.c_str(), -1, TCL_EVAL_GLOBAL) == TCL_OK) return shell::print("");
        shell::complain(shell::error_text(interp) + "\n");
        Tcl_AddErrorInfo(interp, "\n    (script that generates prompt)");
    }
    if (!partial) shell::print("% ");
}

void show_result(Tcl_Interp* interp, int code) {
    if (code != TCL_OK) return shell::complain(shell::error_text(interp) + "\n");
    Tcl_Obj* result = Tcl_GetObjResult(interp);
    if (!is_interactive(interp) || shell::view(result).empty()) return;
    shell::print(std::string(shell::view(result)) + "\n");
}

bool is_complete(Tcl_Obj* command) { return Tcl_CommandComplete(Tcl_GetString(command)); }

}

void shell::interactive_loop(Tcl_Interp* interp) {
    std::string command;
    bool partial = false;
    for (;;) {
        tcl_io_history_off = false;
        prompt(interp, partial);
        Tcl_Channel in = Tcl_GetStdChannel(TCL_STDIN);
        if (!in) break;

        Tcl_Obj* line = Tcl_NewObj();
        Tcl_IncrRefCount(line);
        int length = Tcl_GetsObj(in, line);
        std::string text(view(line));
        Tcl_DecrRefCount(line);
        if (length < 0) break;
        if (length > longest_line) {
            shell::print("Command is too long! please truncate into two commands.\n");
            command.clear();
            continue;
        }

        command += text + "\n";
        Tcl_Obj* object = shell::text(command);
        Tcl_IncrRefCount(object);
        partial = !is_complete(object);
        if (!partial) {
            command.clear();
            show_result(interp, record_and_eval(interp, object));
        }
        Tcl_DecrRefCount(object);
    }
    if (!command.empty()) shell::complain("end of input inside a command: " + command);
}

int shell::record_and_eval(Tcl_Interp* interp, Tcl_Obj* command) {
    static std::string last;
    std::string_view text = view(command);
    if (text.size() > 1 && text != last) {
        run(interp, {"history", "add", text});
        last = text;
    }
    return Tcl_EvalObjEx(interp, command, TCL_EVAL_GLOBAL);
}
