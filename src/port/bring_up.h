// A function's port, from the power-up of the port macro to the link. A step that fails is traced and leaves the
// link down; the next bring-up tries it again.
#pragma once
#include "chip/lm_device.h"

void lm_init_port(lm_device& device);   // the first on a chip powers the macro up
void um_hw_pm_reset(lm_device& device); // powers it up anew: the chip's other ports lose their links
void lm_hw_pm_stop(lm_device& device);  // takes the MAC off the chip's routing

namespace port {

// The firmware has set the port up. Its link is taken as reported until the tool sets it up again.
void leave_to_firmware(lm_device& device);
void read_link(lm_device& device); // into device.link

}
