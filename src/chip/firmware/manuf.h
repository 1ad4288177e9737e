// The manufacturing configuration: three items of the NVRAM, whose layout the firmware defines.
#pragma once
#include "chip/lm_device.h"

// Reads it and the MAC address through the firmware; what the NVRAM lacks gets defaults. 0, or 1 when the
// firmware doesn't answer.
int lm_read_dev_info(lm_device& device);

namespace chip {

// Each was read from the board.
enum manuf_valid_bit : uint8_t { shared_valid = 1, port_valid = 2, func_valid = 4, mac_valid = 8 };

// The offsets that several rooms read: in the shared item, and in a port's.
inline constexpr size_t board_word = 132; // the order of the ports, and their swap
inline constexpr size_t mode_word = 184;
inline constexpr size_t speed_mask = 160, phy_type_and_address = 176, medium_byte = 180;

uint32_t word(const manuf_block& block, size_t offset);

}
