// The life of a function's driver, from the state SETUP on. All functions return 0, or -1 after a message.
//   SETUP -- init --> INITIALIZED -- start --> RUNNING
//   SETUP -- chip init --> CHIP_INITIALIZED_ONLY
//   INITIALIZED, RUNNING or CHIP_INITIALIZED_ONLY -- unload --> SETUP
#pragma once
#include "chip/lm_device.h"

// If one of these two fails, the driver stays in the state SETUP, its settings stay as they were, and it holds no
// memory or ids.
int um_init_drv(lm_device& device);
// Only starts the chip: the driver gets no ring ids, no interrupt and no receive buffers, and the PHY isn't
// initialised.
int um_chip_init_drv(lm_device& device);

int um_start_drv(lm_device& device);

// Stops the chip and returns to the state SETUP, with the settings that the device had when it was set up. If the chip
// doesn't stop, the state and the settings change all the same, and the function returns -1.
int um_unload_drv(lm_device& device);
// Ends the driver in any state, before its device is destroyed. Always returns 0.
int um_fini_drv(lm_device& device);

namespace driver {

// Lets the module device/ call the driver: when a device ends, and at each background poll.
void attach_to_devices();

}
