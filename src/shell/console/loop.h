#pragma once
#include "shell/tcl.h"

namespace shell {

void interactive_loop(Tcl_Interp* interp); // until the end of input

// Evaluates a typed command and puts it into the history, unless it is empty or the same as the one before.
int record_and_eval(Tcl_Interp* interp, std::string_view command);

}
