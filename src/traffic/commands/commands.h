// The commands that describe, make, send and check frames.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_l2spec_cmd, tcl_al_l2pkt_cmd;
