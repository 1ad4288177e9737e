// The serial flash behind the debug UART, through the chip's flash controller. Each answers 0, or not.
#pragma once
#include "formats/bytes.h"

int uart_flash_init();      // identifies the part: before all the others
uint32_t uart_flash_size(); // 0: no part is known

// Modes by their numbers, over one, two or four lines; one that the part lacks fails. It starts with 2 and 0.
int uart_flash_configure(uint32_t read_mode, uint32_t program_mode);
int uart_flash_erase(uint32_t erase_mode, uint32_t offset); // 0: a sector, 1: a block, 2: the whole part

// At any offset and of any length. A write keeps the rest of the sectors that it touches, and reads them back.
int uart_flash_read(uint32_t offset, std::span<uint8_t> data);
int uart_flash_write(uint32_t offset, formats::bytes data);

int uart_flash_dir_info(uint32_t& count, uint32_t& entry_length); // an erased flash has no entries
int uart_flash_dir_list(std::span<uint8_t> records);
int uart_flash_dir_delete(uint32_t slot);
int uart_flash_write_item(uint16_t type, uint16_t ordinal, formats::bytes data); // into the room that it has
