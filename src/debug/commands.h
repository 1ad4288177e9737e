// The commands that look into the chip's processors and blocks while the firmware runs.
#pragma once
#include "shell/words.h"
#include <string>

Tcl_ObjCmdProc tcl_al_cdbg_cmd, tcl_al_rodod_cmd, tcl_al_primate_cmd;
Tcl_ObjCmdProc tcl_al_mem_cmd, tcl_al_dcache_cmd, tcl_al_dbgcmd_cmd, tcl_al_has_dazorez_cmd;

extern const char tcl_al_cdbg_usage[], tcl_al_rodod_usage[], tcl_al_primate_usage[];
extern const char tcl_al_dcache_usage[], tcl_al_dbgcmd_usage[];
std::string tcl_al_mem_usage(); // by the selected device: only some have watchpoints

// A bit for each of the leading words that name a processor.
uint32_t cdbg_parse_cpu(shell::args words);
