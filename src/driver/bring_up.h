// Starts and stops a function and its port through the firmware, request by request. driver/direct.h does the same
// without the firmware.
#pragma once
#include "chip/lm_device.h"

// Both functions return 0, or 1 if they fail. After a failure the function is reset, so that the firmware gives back
// all that it had reserved for it. If the firmware refuses the reset too, the next start resets the function.
int hwrm_init(lm_device& device); // the rings must have their memory before
int hwrm_fini(lm_device& device);
