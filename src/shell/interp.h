// The interpreter and what the tool changes in it.
#pragma once
#include "shell/tcl.h"

namespace shell {

Tcl_Interp* create_interpreter(const char* program);
int init_interpreter(Tcl_Interp* interp); // its library, then our changes to its commands
void close_files(Tcl_Interp* interp);     // those that scripts have open, for an end that passes the interpreter by

// Runs POLL before every command that the interpreter invokes and in every wait; null: costs nothing again.
void set_background_poll(void (*poll)());

// Variable errors name the variable only on demand (set_tcl_error); messages for people go through this.
void show_variable_names(bool on);
std::string error_text(Tcl_Interp* interp);

}
