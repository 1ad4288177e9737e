// Reads the options of the command line that take effect before anything else runs.
#pragma once
#include "shell/tcl.h"
#include <span>

void scan_args_no_pci(Tcl_Interp* interp, std::span<char* const> words);    // -no_pci, -noinit
void tcl_main_parse_args(Tcl_Interp* interp, std::span<char* const> words); // -arg, -bus
