// The command `stats`, and the counters of the selected device for scripts.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_stats_cmd;

// Writes all counters of the selected device to two arrays: the upper 32 bits of each to the array named UPPER, the
// lower 32 bits to the one named LOWER. Always returns 1, with the reason as the result: this family has no counters of
// layer 4. Those of layer 2 are in the arrays nevertheless.
int driver_get_stats(Tcl_Interp* interp, Tcl_Obj* upper, Tcl_Obj* lower);
