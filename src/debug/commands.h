// The commands that look into the chip's processors and blocks while the firmware runs.
#pragma once
#include "shell/words.h"
#include <string>

Tcl_ObjCmdProc tcl_al_cdbg_cmd;

extern const char tcl_al_cdbg_usage[];

// A bit for each of the leading words that name a processor.
uint32_t cdbg_parse_cpu(shell::args words);
