// Resets PCI functions with the script mcpFlr.tcl, which is in the working folder. The script needs the help of the
// adapter's firmware.
#pragma once
#include <cstdint>
#include <tcl.h>

namespace device {

// Both functions return the Tcl code of the script, such as TCL_OK.
int prepare_reset_script(Tcl_Interp* interp); // loads the script, which then prepares the firmware
// Carries out the reset. MASTER is the number of the device whose firmware resets the others. Prints a message if the
// script fails.
int run_reset_script(Tcl_Interp* interp, uint32_t master);

}
