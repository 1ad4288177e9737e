// Parts of the command `device`, which are in several files.
#pragma once
#include "shell/print.h"
#include "shell/words.h"

struct pci_dev_info_t;

void disp_devices(); // prints the head of the list of devices
// Prints the lines of one device. Pass false for FIRMWARE_ANSWERS if the firmware is known not to respond. Then it
// isn't asked for its version, which would take until the time-out.
void disp_dev_line(const pci_dev_info_t& device, bool firmware_answers = true, uint32_t colour = no_colour);

namespace device {

// Prints a table without the hidden devices. If another program controls the tool, prints all devices as XML.
int list_devices(Tcl_Interp* interp);
int list_all_devices(Tcl_Interp* interp, shell::args words);

// The subcommands for virtual functions. The comment after each one shows its arguments.
int enable_vfs(Tcl_Interp* interp, shell::args words);  // [count]
int disable_vfs(Tcl_Interp* interp, shell::args words); // [flr]
int list_vfs(Tcl_Interp* interp, shell::args words);
int show_vfs(Tcl_Interp* interp, shell::args words);

}
