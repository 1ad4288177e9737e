// The diagnostic side of the program, from the banner to the last device's end.
#pragma once
#include "shell/tcl.h"

int tcl_al_diag_init(Tcl_Interp* interp);

// What the program ends with in place of 0: a run that has failed stays failed, however its prompt is left.
extern int status_of_run;
