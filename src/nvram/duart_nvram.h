// The NVRAM through the chip's NVM controller, over the debug UART.
#pragma once
#include "formats/bytes.h"

// Whole dwords, in the NVRAM's own order. 0; 1: bad parameters, or a silent line; 18: the controller timed out.
int dg_dev_duart_nvm_read(uint32_t offset, std::span<uint8_t> data);
int dg_dev_duart_nvm_write(uint32_t offset, formats::bytes data);
