// The commands that describe, make, send and check frames.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_l2spec_cmd, tcl_al_l2pkt_cmd, tcl_al_blast_cmd;
Tcl_ObjCmdProc tcl_al_host_loopback_cmd; // _l2utils::host_loopback 0|1, for the embedded scripts
