// The vital product data of the device under test, as its PCI capability gives it without the firmware's help.
#pragma once
#include <cstdint>
#include <span>
#include <string>

// The number of bytes read, fewer when the function stops answering; -1: it has no such capability.
int dg_read_vpd_pcicfg(std::span<uint8_t> data);
std::string dg_read_vpd_family_version(); // empty: there is none
