// The command `stats`, and the counters of the selected device for scripts.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_stats_cmd;

// Writes the counters of the selected device to two Tcl arrays: the upper 32 bits of each counter to the array with the
// name UPPER, and the lower 32 bits to the one with the name LOWER. This family of adapters has counters of layer 2,
// but none of layer 4. So the function always returns 1, with an error message as the result, even if the arrays now
// contain the counters of layer 2.
int driver_get_stats(Tcl_Interp* interp, Tcl_Obj* upper, Tcl_Obj* lower);
