#pragma once
#include "shell/tcl.h"

inline constexpr char tool_version[] = "221.0.117.0";
void tcl_al_show_banner();

int tcl_al_hex_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_al_version_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_al_delay_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_al_output_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_al_set_tcl_error_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_getc(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);

extern const char tcl_al_version_usage[], tcl_al_delay_usage[], tcl_al_output_usage[];
