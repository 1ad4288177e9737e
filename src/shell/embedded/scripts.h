// The scripts that the program carries: evaluated at the start as if they were files of their names.
#pragma once
#include "shell/embedded/archive.h"
#include "shell/tcl.h"

int Tcl_SourceEmbeddedFile(Tcl_Interp* interp, const shell::embedded& script);

// All of SCRIPTS in order; one that fails is reported, and the rest loads. DATA sets what a name without a text
// stands for, and answers false when it doesn't know the name.
void tcl_al_load_scripts(Tcl_Interp* interp, std::span<const shell::embedded> scripts,
                         bool (*data)(Tcl_Interp*, std::string_view name));
