// Reads and writes the serial flash chip that has the NVRAM, over the debug UART. Functions that return int return 0,
// or another number if they fail.
#pragma once
#include "formats/bytes.h"

// Finds out which flash chip the board has. Must be called before all other functions.
int uart_flash_init();
uint32_t uart_flash_size(); // in bytes, or 0 if the flash chip is unknown

// Sets over how many data lines the flash chip is read and programmed. Read modes 0 and 1 use one line, 2 and 4 use
// two, 3 and 5 use four. Program mode 0 uses one line, 1 uses two, 2 and 3 use four. Fails if the flash chip lacks one
// of the two modes. `uart_flash_init` sets read mode 2 and program mode 0.
int uart_flash_configure(uint32_t read_mode, uint32_t program_mode);
int uart_flash_erase(uint32_t erase_mode, uint32_t offset); // mode 0 erases a sector, 1 a block, 2 the whole flash

// Read or write any range of the flash chip. `uart_flash_write` erases and programs whole sectors, but keeps the bytes
// outside DATA. It reads each sector back to check it.
int uart_flash_read(uint32_t offset, std::span<uint8_t> data);
int uart_flash_write(uint32_t offset, formats::bytes data);

int uart_flash_dir_info(uint32_t& count, uint32_t& entry_length); // COUNT is 0 if the flash is erased
int uart_flash_dir_list(std::span<uint8_t> records);
int uart_flash_dir_delete(uint32_t slot);

// Replaces an item that the directory already lists. Fails if DATA is larger than the space that is reserved for the
// item.
int uart_flash_write_item(uint16_t type, uint16_t ordinal, formats::bytes data);
