// The diagnostic side of the program, from the banner to the last device's end.
#pragma once
#include "shell/tcl.h"

int tcl_al_diag_init(Tcl_Interp* interp);
