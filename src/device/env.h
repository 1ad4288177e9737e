// Sets up all devices when the tool starts, handles their interrupts while it runs, and unloads their drivers when it
// ends.
#pragma once
#include "device/device.h"
#include <tcl.h>

// Scans the PCI bus, or opens the serial port of the debug UART if SCAN is false. Returns 0, or a negative status.
int dg_env_init(bool scan, uint32_t segment, uint32_t bus);
void dg_setup_dev(); // reads the identity and the chip of each device
// Unloads all drivers and empties the table of devices. Returns 0, or another number if a driver couldn't be unloaded.
int dg_cleanup();

const char* diag_status_str(int status); // a status as text: "Success" for 0

namespace device {

// The status codes that functions of this module return when they fail.
enum : int { failure = -1, no_resources = -2, invalid_parameters = -4, aborted = -10 };

// The functions of the module driver/ that this module calls. This module may not include driver/, so driver/ passes
// them to set_driver when the tool starts.
struct driver_calls {
    int (*fini_drv)(lm_device& device);  // unloads the device's driver
    void (*drv_poll)(lm_device& device); // does what an interrupt of the device would do
};
void set_driver(const driver_calls& calls);
// Unloads the device's driver, deletes its object, and switches off its DMA, even if unloading fails. Returns 0 or -1.
int unload(pci_dev_info_t& device);

// Sets the device up again with a new lm_device, because another board may be in its place now.
void set_up_anew(pci_dev_info_t& device);

}

// Lets the driver of every device handle the interrupts that wait. Does nothing if no device is selected. The tool
// calls this function again and again while it waits for something.
void dg_drv_poll_all();
