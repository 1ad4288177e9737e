// The command `driver`: the life cycle of the selected device's driver, its interrupts and its link.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_driver_cmd;
extern const char tcl_al_driver_usage[];

// `driver flr`, with the words behind it. It checks them and answers -1: this family can't reset a single function.
int driver_flr(Tcl_Interp* interp, shell::args words);
