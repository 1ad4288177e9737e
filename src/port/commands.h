// The command of this room.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_xlmac_cmd;
