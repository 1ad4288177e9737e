// The counters of the selected device, for people and for scripts.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_stats_cmd;

// The arrays of these names get the upper and the lower half of every counter. 1, and the result says why, when
// a counter couldn't be read: on this family always, for it has none of layer 4.
int driver_get_stats(Tcl_Interp* interp, Tcl_Obj* upper, Tcl_Obj* lower);
