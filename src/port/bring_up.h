// A function's port, from the power-up of the port macro to the link. A step that fails is traced and leaves the
// link down; the next bring-up tries it again.
#pragma once
#include "chip/lm_device.h"

void lm_init_port(lm_device& device);   // the first on a chip powers the macro up
void um_hw_pm_reset(lm_device& device); // powers it up anew: the chip's other ports lose their links
void lm_hw_pm_stop(lm_device& device);  // takes the MAC off the chip's routing

namespace port {

// The firmware has set the port up, and is asked for its link until the tool sets it up again.
void leave_to_firmware(lm_device& device);
uint32_t firmware_link_speed(lm_device& device); // in Mb/s, 0: down
void read_link(lm_device& device);               // into device.link

// 50G on each lane. The odd 100 tells the two slower speeds from their twins at 25G a lane.
constexpr bool is_pam4(uint32_t mbps) { return mbps == 200000 || mbps == 100100 || mbps == 50100; }

}
