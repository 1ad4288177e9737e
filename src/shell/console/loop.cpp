#include "shell/console/loop.h"
#include "shell/console/console.h"
#include "shell/console/editor.h"
#include "shell/held.h"
#include "shell/interp.h"
#include "shell/print.h"

namespace {

constexpr int longest_line = 1024;

bool is_interactive(Tcl_Interp* interp) {
    const char* const value = Tcl_GetVar(interp, "tcl_interactive", TCL_GLOBAL_ONLY);
    return value && std::string_view(value) == "1";
}

void prompt(Tcl_Interp* interp, bool partial) {
    if (!is_interactive(interp)) return;

    const char* const value = Tcl_GetVar(interp, partial ? "tcl_prompt2" : "tcl_prompt1", TCL_GLOBAL_ONLY);
    if (value) {
        const std::string script = value; // a copy, because the script may change the variable that contains it
        if (Tcl_EvalEx(interp, script.c_str(), -1, TCL_EVAL_GLOBAL) == TCL_OK) {
            tcl_io_flush();
            return;
        }
        shell::complain(shell::error_text(interp) + "\n");
        Tcl_AddErrorInfo(interp, "\n    (script that generates prompt)");
    }
    if (!partial) shell::print("% ");
}

// Returns the number of characters, or -1 at the end of the input.
int read_line(std::string& text) {
    Tcl_Channel in = Tcl_GetStdChannel(TCL_STDIN);
    if (!in) return -1;

    const shell::held line(Tcl_NewObj());
    const int length = Tcl_GetsObj(in, line);
    text = shell::view(line);
    return length;
}

void show_result(Tcl_Interp* interp, int code) {
    const std::string_view result = shell::view(Tcl_GetObjResult(interp));
    if (code != TCL_OK) {
        shell::complain(shell::error_text(interp) + "\n");
    } else if (is_interactive(interp) && !result.empty()) {
        shell::print(std::string(result) + "\n");
    }
}

}

void shell::interactive_loop(Tcl_Interp* interp) {
    std::string command, line;
    // True if a line of the command was too long. The rest of the command is still read, but nothing of it runs.
    // Otherwise the remaining lines of a block would run as commands of their own.
    bool refused = false;
    for (;;) {
        tcl_io_history_off = false;
        prompt(interp, !command.empty());
        const int length = read_line(line);
        if (length < 0) break;
        if (length > longest_line) {
            print("Command is too long! please truncate into two commands.\n");
            refused = true;
        }

        command += line + "\n";
        if (!Tcl_CommandComplete(command.c_str())) continue;

        if (!refused) show_result(interp, record_and_eval(interp, command));
        command.clear();
        refused = false;
    }
    if (!command.empty()) complain("end of input inside a command: " + command);
}

int shell::record_and_eval(Tcl_Interp* interp, std::string_view command) {
    static std::string last;
    if (command.size() > 1 && command != last) {
        run(interp, {"history", "add", command});
        last = command;
    }
    return Tcl_EvalObjEx(interp, held(text(command)), TCL_EVAL_GLOBAL);
}
