// Creates the Tcl interpreter, and changes what the tool needs to be different in it.
#pragma once
#include "shell/tcl.h"

namespace shell {

Tcl_Interp* create_interpreter(const char* program);
int init_interpreter(Tcl_Interp* interp); // loads Tcl's own library, then changes some of Tcl's commands
// Closes the files that scripts have opened. It is needed after Ctrl-C, when the process ends without the interpreter.
void close_files(Tcl_Interp* interp);

// From now on, POLL is called in every wait, and before every command of the interpreter except those that Tcl compiles
// inline, such as `set`. Null ends this.
void set_background_poll(void (*poll)());

// Error messages about variables are shown with the variable's name only if this was switched on, as `set_tcl_error`
// does. error_text returns the interpreter's error message for a person, by the same rule.
void show_variable_names(bool on);
std::string error_text(Tcl_Interp* interp);

}
