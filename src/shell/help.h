// The usage texts that `help` prints: those of the tool's commands, and those that scripts add with `add_help`.
#pragma once
#include "shell/tcl.h"

int tcl_al_help_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
int tcl_al_add_help_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
extern const char tcl_al_help_usage[];

// Adds the usage text of a command. If the command has one already, nothing changes.
void tcl_al_add_usage_info(std::string_view command, std::string_view text);
