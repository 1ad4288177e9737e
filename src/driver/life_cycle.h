// The life of a PCI function's driver, from the state SETUP on. Each C++ function returns 0, or -1 after a message.
//   SETUP -- init --> INITIALIZED -- start --> RUNNING
//   SETUP -- chip init --> CHIP_INITIALIZED_ONLY
//   INITIALIZED, RUNNING or CHIP_INITIALIZED_ONLY -- unload --> SETUP
#pragma once
#include "chip/lm_device.h"

// Load the driver. If one of these two functions fails, the driver stays in the state SETUP, its settings stay as they
// were, and it holds no memory or ids, except those that the adapter may still use.
int um_init_drv(lm_device& device);
// Only starts the chip and its port: the driver gets no interrupt, and gives the chip no receive buffers. Without the
// firmware, the rings get no ids either.
int um_chip_init_drv(lm_device& device);

int um_start_drv(lm_device& device);

// Unloads the driver: stops the chip, resets the device's settings, and returns to the state SETUP. If the chip doesn't
// stop, the state and the settings change all the same, but the function returns -1.
int um_unload_drv(lm_device& device);
// Shuts the driver down, whatever state it is in. Call this before the device is destroyed. Always returns 0.
int um_fini_drv(lm_device& device);

namespace driver {

// Registers two functions of the driver with the module device/, which may not include this module. One shuts the
// driver down, the other looks for work in the background. Call this once when the tool starts.
void attach_to_devices();

}
