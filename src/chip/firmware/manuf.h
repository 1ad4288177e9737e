// The manufacturing configuration: three items of the NVRAM, whose layout the firmware defines.
#pragma once
#include "chip/lm_device.h"

// Reads it and the MAC address through the firmware; what the NVRAM lacks gets defaults. 0, or 1 when the
// firmware doesn't answer.
int lm_read_dev_info(lm_device& device);

namespace chip {

inline constexpr size_t board_word = 132; // of the shared block: the order of the ports, and their swap

uint32_t word(const manuf_block& block, size_t offset);

}
