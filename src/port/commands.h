// The commands of this module.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_xlmac_cmd;
Tcl_ObjCmdProc tcl_al_is_port_pam4_cmd;

extern const char tcl_al_is_port_pam4_usage[];
