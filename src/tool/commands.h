#pragma once
#include "shell/tcl.h"

void tcl_al_register_cmds(Tcl_Interp* interp);
void tcl_al_delete_cmds(Tcl_Interp* interp);
