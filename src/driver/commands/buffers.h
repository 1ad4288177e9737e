// For the embedded scripts: the packet buffers of the selected device's chip.
#pragma once
#include "shell/words.h"

// Returns the number of transmit queues, of transmit buffers, of receive queues and of receive buffers. The list is
// empty if they aren't known.
Tcl_ObjCmdProc tcl_al_buffer_sizes_cmd; // _bmutils::sizes

// Programs the queues of the function's port as a load without the firmware does.
Tcl_ObjCmdProc tcl_al_init_buffers_cmd; // _bmutils::init tx|rx|map
