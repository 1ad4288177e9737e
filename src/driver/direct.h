// Starts and stops a PCI function and its port without the firmware: the tool programs the chip's registers itself.
// Each C++ function that returns int returns 0, or 1 after a message.
#pragma once
#include "chip/lm_device.h"

// Starts the PCI function. If this fails, um_util_free_resources can free the memory of the function's rings. What must
// be undone when the driver is unloaded is put on the resource stack (see chip/instance/resources.h).
int lm_init_common_chip_part(lm_device& device);

// Wait until the chip has finished the frames in a queue. If QUEUE is 0xFF, this is the queue of the first ring.
int lm_flush_tx_ring(lm_device& device, uint8_t queue);
int lm_flush_rx_ring(lm_device& device, uint8_t queue);
// Flushes the PCIe target, the part of the chip that serves the host's accesses. Returns 0 even if this takes too long.
int lm_flush_tgt(lm_device& device);

namespace driver {

// Finds out which features the chip has, and how many ports. The driver needs to know this whether or not the firmware
// starts the chip.
void learn_chip(lm_device& device);
// Stops a PCI function that lm_init_common_chip_part has started.
int stop_blocks(lm_device& device);

}
