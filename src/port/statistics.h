// Reads the counters of a PCI function, and those of the MACs.
#pragma once
#include "chip/lm_device.h"

inline constexpr uint64_t mac_counter_bits = (uint64_t{1} << 40) - 1; // the MAC's counters are 40 bits wide

// The first number of each array is the version of its format, 1. lm_get_stats fills in only some of the counters, and
// the others are 0.
std::array<uint64_t, 69> lm_get_stats(lm_device& device);            // counters of the chip
std::array<uint64_t, 10> lm_get_port_stats(const lm_device& device); // counters of the driver

// Read or clear one counter of a MAC of the selected device. In no-PCI mode, they use the debug UART. They return 0 or
// -1.
int dg_get_mac_stat(uint8_t port, uint16_t counter, uint64_t& value);
int dg_clear_mac_stat(uint8_t port, uint16_t counter);
