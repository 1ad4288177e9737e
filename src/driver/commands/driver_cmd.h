// The command `driver`: loads and unloads the driver of the selected device, and reports its interrupts and its link.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_driver_cmd;
extern const char tcl_al_driver_usage[];
