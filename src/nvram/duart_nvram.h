// Reads and writes the NVRAM over the debug UART, through the chip's NVM controller.
#pragma once
#include "formats/bytes.h"

// OFFSET and the size of DATA must be multiples of 4. DATA has the bytes in the order of the NVRAM. Both functions
// return 0 if they succeed, 1 if an argument is wrong or the UART doesn't respond, and 18 if the controller timed out.
int dg_dev_duart_nvm_read(uint32_t offset, std::span<uint8_t> data);
int dg_dev_duart_nvm_write(uint32_t offset, formats::bytes data);
