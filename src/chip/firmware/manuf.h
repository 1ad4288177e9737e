// The manufacturing configuration: three items of the NVRAM, one for the whole adapter ("shared"), one for each port
// and one for each PCI function. The firmware defines their layout.
#pragma once
#include "chip/lm_device.h"

// Reads the manufacturing configuration of a PCI function, which consists of three items, and its MAC address, through
// the firmware. If the NVRAM lacks an item or the address, default values are used. Returns 0, or 1 if the firmware
// doesn't report its version.
int lm_read_dev_info(lm_device& device);

namespace chip {

// Bits of lm_device::manuf_valid. Each bit says that this part was read from the board.
enum manuf_valid_bit : uint8_t { shared_valid = 1, port_valid = 2, func_valid = 4, mac_valid = 8 };

// Byte offsets of some fields in the items. These two fields are in the shared item.
inline constexpr size_t board_word = 132; // the order of the ports, and whether they are swapped
inline constexpr size_t mode_word = 184;
// These three fields are in the item of a port.
inline constexpr size_t speed_mask = 160, phy_type_and_address = 176, medium_byte = 180;

// Returns the 32-bit number that begins at byte OFFSET of an item.
uint32_t word(const manuf_block& block, size_t offset);

}
