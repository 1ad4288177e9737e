// The link of a PCI function for the rest of the tool: reports the state of the link, stores the requested speed in the
// settings of the library for external PHYs (vlink/), and reads the firmware of an external PHY from the NVRAM.
#pragma once
#include "chip/lm_device.h"
#include "port/vlink/records.h"
#include <vector>

namespace port {

// A part of the external PHY's firmware that was read from the NVRAM in advance.
struct firmware_window {
    uint16_t dir_idx = 0;
    uint32_t item_length = 0, start = 0;
    std::vector<uint8_t> bytes;
};

// Converts a speed code to Mb/s. Returns 0 for autonegotiation and for unknown codes.
uint32_t mbps_of(uint8_t speed_code);

// Stores the state of the link that was just read from the port. SPEED is in Mb/s.
void report_link(lm_device& device, bool up, uint32_t speed);

}

// Store the requested speed and flow control in the settings of the library for external PHYs. The port's own bring-up
// doesn't use these settings. lm_init_phy takes both values from the device's settings, and then reads the state of the
// link. The functions return 0, or 6 if this speed can't be requested.
int lm_init_phy(lm_device& device);
int lm_set_phy_link_params(lm_device& device, uint32_t medium, uint32_t flow_control, uint8_t phy_num);

// Returns whether the link is up. MEDIUM receives the speed code in bits 15:8, and a medium_code (copper, fibre or a
// loopback) in bits 7:0.
bool um_phy_get_link_state(lm_device& device, uint32_t& medium);

// Read the firmware of an external PHY from the NVRAM. Both functions return 0, or -1 if the NVRAM doesn't have this
// firmware, if OFFSET is behind its end, or if the NVRAM can't be read. If the last 32-bit word of the firmware is
// incomplete, zeros fill it up.
int lm_phy_ext_fw_open(lm_device& device, uint32_t& length);
int lm_phy_ext_fw_read_dword(lm_device& device, uint32_t offset, uint32_t& dword);
