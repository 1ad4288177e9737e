// The Tcl commands that look into the chip's processors and blocks while the firmware runs.
#pragma once
#include "shell/words.h"
#include <string>

Tcl_ObjCmdProc tcl_al_cdbg_cmd, tcl_al_rodod_cmd, tcl_al_primate_cmd;
Tcl_ObjCmdProc tcl_al_mem_cmd, tcl_al_dcache_cmd, tcl_al_dbgcmd_cmd, tcl_al_has_dazorez_cmd;

extern const char tcl_al_cdbg_usage[], tcl_al_rodod_usage[], tcl_al_primate_usage[];
extern const char tcl_al_dcache_usage[], tcl_al_dbgcmd_usage[];
// The help text of `mem`. It contains `mem watch` only if the selected device supports watchpoints.
std::string tcl_al_mem_usage();

// Returns a bit for each processor that the first arguments name. The first argument that is no processor's name ends
// the search, so the result is 0 if WORDS doesn't begin with one.
uint32_t cdbg_parse_cpu(shell::args words);
