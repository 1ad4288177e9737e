// The device layer's start, background poll and end.
#pragma once
#include "device/device.h"
#include <tcl.h>

int dg_env_init(bool scan, uint32_t segment, uint32_t bus); // 0, or a negative status
void dg_setup_dev();                                        // every driver instance from FOUND to SETUP
int dg_cleanup();                                           // gives every device back

const char* diag_status_str(int status); // "Success" for 0, and those of the statuses below

namespace device {

// What a call answers that fails. A plain -1 is a failure, too.
enum : int { failure = -1, no_resources = -2, invalid_parameters = -4, aborted = -10 };

// The only calls that go up: the driver's life cycle hands them over at its start.
struct driver_calls {
    int (*fini_drv)(lm_device& device);  // unload it and give everything back
    void (*drv_poll)(lm_device& device); // service it as an interrupt would
};
void set_driver(const driver_calls& calls);
int unload(pci_dev_info_t& device); // 0 or -1; its driver instance is gone either way

void set_up_anew(pci_dev_info_t& device); // nothing that is known of the board before it counts for this one

}

void dg_drv_poll_all(); // the poll hook's work: services every device
