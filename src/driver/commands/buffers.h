// Tcl commands with which the tool's built-in scripts set up the packet buffers of the selected device's chip.
#pragma once
#include "shell/words.h"

// Returns how many transmit queues, transmit buffers, receive queues and receive buffers the chip has, as a list of
// these four numbers. The list is empty if the tool doesn't know them for this chip.
Tcl_ObjCmdProc tcl_al_buffer_sizes_cmd; // _bmutils::sizes

// Programs the queues of the PCI function's port. It writes the same registers as the driver when it is loaded without
// the firmware.
Tcl_ObjCmdProc tcl_al_init_buffers_cmd; // _bmutils::init tx|rx|map
