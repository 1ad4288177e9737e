// The life of a driver instance, from SETUP on. All answer 0, or -1 after a message.
//
//   SETUP -- init --> INITIALIZED -- start --> RUNNING
//   SETUP -- chip init --> CHIP_INITIALIZED_ONLY           and from each of the three -- unload --> SETUP
#pragma once
#include "chip/lm_device.h"

// One that fails leaves SETUP, with the settings as they were and nothing held.
int um_init_drv(lm_device& device);
int um_chip_init_drv(lm_device& device); // no ring ids, no interrupt, no buffers posted, no PHY

int um_start_drv(lm_device& device);

// Ends in SETUP with the settings of the set-up, also when the chip doesn't stop and it answers -1.
int um_unload_drv(lm_device& device);
int um_fini_drv(lm_device& device); // from any state to UNLOADED, before the device goes; always 0

namespace driver {

void attach_to_devices(); // their end and the background poll reach the driver from now on

}
