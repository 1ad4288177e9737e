// Starts and stops a PCI function and its port through the firmware, request by request. driver/direct.h does the same
// without the firmware.
#pragma once
#include "chip/lm_device.h"

// Start and stop the PCI function. They return 0, or 1 if they fail. After a failure, the PCI function is reset if the
// firmware may still have reserved something for it. If the firmware refuses the reset too, the PCI function is reset
// when the driver is loaded again.
int hwrm_init(lm_device& device); // call this after the rings have got their memory
int hwrm_fini(lm_device& device);
