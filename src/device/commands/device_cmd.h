// The forms of the command `device` that have files of their own.
#pragma once
#include "shell/print.h"
#include "shell/words.h"

struct pci_dev_info_t;

void disp_devices(); // the head of the list
// A firmware that is known not to answer isn't asked for its version again.
void disp_dev_line(const pci_dev_info_t& device, bool firmware_answers = true, uint32_t colour = no_colour);

namespace device {

int list_devices(Tcl_Interp* interp); // the configured ones, in XML for a front end
int list_all_devices(Tcl_Interp* interp, shell::args words);

// Virtual functions of the selected device.
int enable_vfs(Tcl_Interp* interp, shell::args words);  // [count]
int disable_vfs(Tcl_Interp* interp, shell::args words); // [flr]
int list_vfs(Tcl_Interp* interp, shell::args words);
int show_vfs(Tcl_Interp* interp, shell::args words);

}
