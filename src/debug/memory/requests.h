// Reads and writes memory to which the host has no window. The firmware does the work, by debug requests.
#pragma once
#include <cstdint>
#include <span>

namespace debug {

// Read or write memory at the addresses that the RodOD processor uses. These functions return 0, or -1 after a message.
// If a function fails, it may already have read or written the first part of the data.
int request_read(uint32_t address, std::span<uint32_t> out);
int request_write(uint32_t address, std::span<const uint32_t> data);
int request_entries(uint8_t type, uint32_t first, uint32_t entry_dwords, std::span<uint32_t> out);

}
