// Reads and writes the serial flash chip that has the NVRAM, over the debug UART. Functions that return int return 0,
// or another number if they fail.
#pragma once
#include "formats/bytes.h"

// Finds out which flash chip the board has. Must be called before all other functions.
int uart_flash_init();
uint32_t uart_flash_size(); // in bytes, or 0 if the flash chip is unknown

// Chooses how data is read and programmed: over one, two or four lines. Fails if the flash chip lacks a mode.
// `uart_flash_init` chooses read mode 2 and program mode 0.
int uart_flash_configure(uint32_t read_mode, uint32_t program_mode);
int uart_flash_erase(uint32_t erase_mode, uint32_t offset); // mode 0 erases a sector, 1 a block, 2 the whole flash

// Both take any offset and any length. `uart_flash_write` keeps the other bytes of the sectors that it writes to, and
// reads each sector back to check it.
int uart_flash_read(uint32_t offset, std::span<uint8_t> data);
int uart_flash_write(uint32_t offset, formats::bytes data);

int uart_flash_dir_info(uint32_t& count, uint32_t& entry_length); // COUNT is 0 if the flash is erased
int uart_flash_dir_list(std::span<uint8_t> records);
int uart_flash_dir_delete(uint32_t slot);

// Replaces an item that the directory has already. Fails if DATA is larger than the room that the item has.
int uart_flash_write_item(uint16_t type, uint16_t ordinal, formats::bytes data);
