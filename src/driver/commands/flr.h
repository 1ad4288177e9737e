// `driver flr`: the function-level reset of some functions of one adapter. A script does it; their drivers are told.
#pragma once
#include "chip/lm_device.h"
#include "shell/words.h"

namespace driver {

// What the driver of a function does, in this order. Each answers a status.
struct reset_operations {
    int (*flr_prep)(lm_device& device, bool listed); // before the reset; not listed: it goes with its parent
    int (*flr_comp)(lm_device& device);              // after it
    int (*drv_flr)(lm_device& device);               // once all have completed
    int (*pf_flr)(lm_device& device);                // of a parent, before its virtual functions' drv_flr
};

}

// WORDS: none for the selected device, or a list of devices. 0 or -1. Without OPERATIONS it checks the words and fails.
int driver_flr(Tcl_Interp* interp, shell::args words, const driver::reset_operations* operations);
