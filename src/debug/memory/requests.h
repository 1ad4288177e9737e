// Reads and writes memory to which the host has no window. The firmware does the work, by debug requests.
#pragma once
#include <cstdint>
#include <span>

namespace debug {

// Addresses are those of the RodOD processor. These functions return 0, or -1 after a message. After a failure, the
// first part of the data may already be read or written.
int request_read(uint32_t address, std::span<uint32_t> out);
int request_write(uint32_t address, std::span<const uint32_t> data);
int request_entries(uint8_t type, uint32_t first, uint32_t entry_dwords, std::span<uint32_t> out);

}
