// Starts and ends the tool's work with the adapters, from the banner to the release of the last device.
#pragma once
#include "shell/tcl.h"

int tcl_al_diag_init(Tcl_Interp* interp);

// The exit status of the program if nothing else sets one. If a production run has failed, the program ends with this
// failure, also after `exit 0` at the prompt.
extern int status_of_run;
