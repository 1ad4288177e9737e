// Runs the embedded scripts when the tool starts, as if each were a file with its name.
#pragma once
#include "shell/embedded/archive.h"
#include "shell/tcl.h"

int Tcl_SourceEmbeddedFile(Tcl_Interp* interp, const shell::embedded& script);

// Runs all SCRIPTS in their order. If one fails, the tool prints its error and goes on with the next. Scripts without a
// text only set variables: for these, DATA is called with the name. It returns false if it doesn't know the name.
void tcl_al_load_scripts(Tcl_Interp* interp, std::span<const shell::embedded> scripts,
                         bool (*data)(Tcl_Interp*, std::string_view name));
