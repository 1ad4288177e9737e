// Reads the vital product data (VPD) of the device under test through the VPD capability of its PCI configuration
// space. This needs no request to the firmware.
#pragma once
#include <cstdint>
#include <span>
#include <string>

// Reads the VPD from its beginning into DATA. Returns the number of bytes that were read, or -1 if the PCI function has
// no VPD capability. If a read fails or takes too long, this number is smaller than the size of DATA.
int dg_read_vpd_pcicfg(std::span<uint8_t> data);
std::string dg_read_vpd_family_version(); // "" if the VPD has no such version
