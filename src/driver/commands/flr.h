// The command `driver flr`: resets some functions of one adapter (function-level reset). A script resets them. Before
// and after it, the drivers of these functions are called.
#pragma once
#include "chip/lm_device.h"
#include "shell/words.h"

namespace driver {

// What a family of adapters must do for a reset, in this order. Each function returns 0 if it succeeds.
struct reset_operations {
    int (*flr_prep)(lm_device& device, bool listed); // before the reset; LISTED is false if only the parent was named
    int (*flr_comp)(lm_device& device);              // after the reset
    int (*drv_flr)(lm_device& device);               // after flr_comp has been called for all functions
    int (*pf_flr)(lm_device& device);                // for a physical function, before the drv_flr of its virtual ones
};

}

// Resets the selected device if WORDS is empty, or the devices in the list that is its only element. Returns 0 or -1.
// If OPERATIONS is null, this family has no function-level reset: the words are checked, and the command fails.
int driver_flr(Tcl_Interp* interp, shell::args words, const driver::reset_operations* operations);
