// Brings up the port of a PCI function: from the power-up of the port macro, the block of the chip that has the MACs
// and the serial transceivers (SerDes) of all ports, to the link. If a step fails, the tool traces it and the link may
// stay down. The next bring-up tries the step again.
#pragma once
#include "chip/lm_device.h"

void lm_init_port(lm_device& device); // the first call for a chip also powers up the port macro
// Powers up the port macro again. This interrupts the links of the chip's other ports.
void um_hw_pm_reset(lm_device& device);
void lm_hw_pm_stop(lm_device& device); // disconnects the port's MAC from the rest of the chip

namespace port {

// Notes that the firmware has set up the port. Until the tool sets it up itself, the state of the link is read from the
// firmware.
void leave_to_firmware(lm_device& device);
uint32_t firmware_link_speed(lm_device& device); // in Mb/s, or 0 if the link is down
void read_link(lm_device& device);               // updates device.link

// Whether a link of this speed uses PAM4, which carries 50 Gb/s on each lane. 50G and 100G exist with PAM4 and without
// it. To tell them apart, the PAM4 speeds are written as 50100 and 100100.
constexpr bool is_pam4(uint32_t mbps) { return mbps == 200000 || mbps == 100100 || mbps == 50100; }

}
