// Where the driver core meets the PHYs: what the link is asked to be, what it is said to be, and the firmware of an
// external PHY.
#pragma once
#include "chip/lm_device.h"
#include "port/vlink/records.h"
#include <vector>

namespace port {

// A part of the external PHY's firmware item, read ahead.
struct firmware_window {
    uint16_t dir_idx = 0;
    uint32_t item_length = 0, start = 0;
    std::vector<uint8_t> bytes;
};

uint32_t mbps_of(uint8_t speed_code); // 0: negotiated, or no such code

// Takes a reading of the port for the reported link. SPEED is in Mbit/s.
void report_link(lm_device& device, bool up, uint32_t speed);

}

// The PHY step of a chip's start, by the device's settings. Both answer 0, or 6 for a speed that there isn't.
int lm_init_phy(lm_device& device);
int lm_set_phy_link_params(lm_device& device, uint32_t medium, uint32_t flow_control, uint8_t phy_num);

bool um_phy_get_link_state(lm_device& device, uint32_t& medium); // true: it is up

// The firmware in the NVRAM. 0, or -1: there is none, OFFSET is outside it, or it can't be read. A last dword that
// isn't whole is filled with zeros.
int lm_phy_ext_fw_open(lm_device& device, uint32_t& length);
int lm_phy_ext_fw_read_dword(lm_device& device, uint32_t offset, uint32_t& dword);
