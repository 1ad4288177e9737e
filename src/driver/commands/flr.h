// The command `driver flr`: resets PCI functions of one adapter (function-level reset). A Tcl script does the reset.
// Before and after the script, the drivers of these functions are called.
#pragma once
#include "chip/lm_device.h"
#include "shell/words.h"

namespace driver {

// The C++ functions that a family of adapters provides for a function-level reset. Each returns 0 if it succeeds.
struct reset_operations {
    int (*flr_prep)(lm_device& device, bool listed); // before the reset; LISTED is false if only the parent was named
    int (*flr_comp)(lm_device& device);              // after the reset
    int (*drv_flr)(lm_device& device);               // after flr_comp has been called for all functions
    int (*pf_flr)(lm_device& device);                // for a physical function, before the drv_flr of its virtual ones
};

}

// Resets the devices in the list that WORDS contains, or the selected device if WORDS is empty. Returns 0, or -1 if the
// reset fails. If OPERATIONS is null, this family of adapters has no function-level reset: the arguments are checked,
// and then the command fails.
int driver_flr(Tcl_Interp* interp, shell::args words, const driver::reset_operations* operations);
