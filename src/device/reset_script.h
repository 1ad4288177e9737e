// The script that resets functions with the help of the adapter's firmware: mcpFlr.tcl of the working folder.
#pragma once
#include <cstdint>
#include <tcl.h>

namespace device {

// Both answer the code of the evaluation.
int prepare_reset_script(Tcl_Interp* interp);              // reads the file, and has it prepare the firmware
int run_reset_script(Tcl_Interp* interp, uint32_t master); // through that device; a failure is said

}
