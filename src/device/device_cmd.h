// The forms of the command `device` that have files of their own.
#pragma once
#include "shell/words.h"

namespace device {

int list_devices(Tcl_Interp* interp); // the configured ones, in XML for a front end
int list_all_devices(Tcl_Interp* interp, shell::args words);

// Virtual functions of the selected device.
int enable_vfs(Tcl_Interp* interp, shell::args words);  // [count]
int disable_vfs(Tcl_Interp* interp, shell::args words); // [flr]
int list_vfs(Tcl_Interp* interp, shell::args words);
int show_vfs(Tcl_Interp* interp, shell::args words);

}
