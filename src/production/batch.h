// The production line's run, as the program's start and end see it.
#pragma once
#include "shell/tcl.h"
#include <span>

struct batch_result {
    int code;          // a diagnostic code; 0: all that was asked for is done
    bool stay = false; // at the prompt
};

// LINE begins with the program's name. In a folder without start.tcl the script `tdwxbwr` gets it instead.
batch_result start_batch_mode(Tcl_Interp* interp, std::span<char* const> line);

int reset_devices_on_exit(Tcl_Interp* interp); // those that the tool has taken over
