// The way to the selected device's registers, BARs and configuration space. All answer 0 or -1.
#pragma once
#include "platform/platform.h"
#include <cstdint>
#include <span>

// Chip registers: over the debug UART in no-PCI mode, through the configuration window of a hidden device,
// else through BAR 0.
int dg_reg_read(uint32_t address, uint32_t* value);
int dg_reg_write(uint32_t address, uint32_t value);
int dg_reg_read_direct(uint32_t address, uint32_t* value); // BAR 0 of a hidden device too
int dg_reg_write_direct(uint32_t address, uint32_t value);
int dg_reg_read_indirect(uint32_t address, uint32_t* value); // the configuration window of the DUT
int dg_reg_write_indirect(uint32_t address, uint32_t value);
int dg_reg_read_raw(uint32_t address, uint32_t* value); // no-PCI mode: an address of the UART's monitor
int dg_reg_write_raw(uint32_t address, uint32_t value);

namespace device {
bool answers(); // a write doesn't tell, and an adapter that has left the bus reads as all ones
}

// BARs 0 to 2, by 1, 2, 4 or 8 bytes.
int dg_bar_read(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value);
int dg_bar_write(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value);
int dg_bar_copy_buffer(uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords);

// Configuration space of the device under test, by 1, 2 or 4 bytes: the selected device, or any PCI function.
void pcicfg_dut_set_bdf(platform::Location location);
platform::Location pcicfg_dut_get_bdf();
int pcicfg_dut_read(uint32_t offset, int width, uint32_t* value);
int pcicfg_dut_write(uint32_t offset, int width, uint32_t value);
uint8_t pcicfg_dut_find_cap(uint8_t id); // its offset; 0: none
