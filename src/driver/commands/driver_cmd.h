// The command `driver`: the life cycle of the selected device's driver, its interrupts and its link.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_driver_cmd;
extern const char tcl_al_driver_usage[];
