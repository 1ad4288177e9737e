// The counters of a function, as the device layer hands them on, and those of the MACs.
#pragma once
#include "chip/lm_device.h"

// Entry 0 of both is the version, 1.
std::array<uint64_t, 69> lm_get_stats(const lm_device& device);      // the chip's
std::array<uint64_t, 10> lm_get_port_stats(const lm_device& device); // the driver's

// A counter of one of the selected device's MACs; in no-PCI mode over the debug UART. 0 or -1.
int dg_get_mac_stat(uint8_t port, uint16_t counter, uint64_t& value);
int dg_clear_mac_stat(uint8_t port, uint16_t counter);
