// Reads and writes the registers, the BARs and the PCI configuration space of the selected device. Each function that
// returns an int returns 0, or -1 if the access failed.
#pragma once
#include "platform/platform.h"
#include <cstdint>
#include <span>

// Read or write a register of the chip. They choose the way: the chip's debug UART in no-PCI mode, the PCI
// configuration space if the device is hidden, and otherwise BAR 0.
int dg_reg_read(uint32_t address, uint32_t* value);
int dg_reg_write(uint32_t address, uint32_t value);
int dg_reg_read_direct(uint32_t address, uint32_t* value); // through BAR 0; fails if the device is hidden
int dg_reg_write_direct(uint32_t address, uint32_t value);
int dg_reg_read_indirect(uint32_t address, uint32_t* value); // through the PCI configuration space
int dg_reg_write_indirect(uint32_t address, uint32_t value);
int dg_reg_read_raw(uint32_t address, uint32_t* value); // ADDRESS is one of the debug UART's: see chip/duart.h
int dg_reg_write_raw(uint32_t address, uint32_t value);

namespace device {
// Whether the adapter still responds. Ask this after you have written a register, because a write doesn't fail if the
// adapter has left the bus.
bool answers();
}

// Read or write the memory behind BAR 0, 1 or 2. NBYTES is 1, 2, 4 or 8.
int dg_bar_read(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value);
int dg_bar_write(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value);
int dg_bar_copy_buffer(uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords);

// The PCI configuration space of the device under test (DUT). This is the selected device, or another PCI function that
// pcicfg_dut_set_bdf has chosen. WIDTH is 1, 2 or 4 bytes.
void pcicfg_dut_set_bdf(platform::Location location);
platform::Location pcicfg_dut_get_bdf();
int pcicfg_dut_read(uint32_t offset, int width, uint32_t* value);
int pcicfg_dut_write(uint32_t offset, int width, uint32_t value);
// Returns the offset of the PCI capability ID, or 0 if the PCI function doesn't have this capability.
uint8_t pcicfg_dut_find_cap(uint8_t id);
