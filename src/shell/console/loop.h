#pragma once
#include "shell/tcl.h"

namespace shell {

void interactive_loop(Tcl_Interp* interp); // reads and runs commands until the end of the input

// Runs a command that the user has typed. Adds it to the history, unless it is empty or equal to the previous one.
int record_and_eval(Tcl_Interp* interp, std::string_view command);

}
