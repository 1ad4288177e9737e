// Begins and ends a production run: the batch mode that the tool's command line starts.
#pragma once
#include "shell/tcl.h"
#include <span>

struct batch_result {
    int code;          // the run's diagnostic code (codes.h), or 0 if all went well
    bool stay = false; // whether the tool then shows its prompt
};

// Carries out the production run that the command line LINE asks for. LINE begins with the program's name. If the
// working folder has no start.tcl, the script `tdwxbwr` gets LINE instead.
batch_result start_batch_mode(Tcl_Interp* interp, std::span<char* const> line);

// Resets the devices that the tool has taken over. Always returns 0.
int reset_devices_on_exit(Tcl_Interp* interp);
