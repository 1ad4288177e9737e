// The road to what has no window: debug requests that the firmware carries out.
#pragma once
#include <cstdint>
#include <span>

namespace debug {

// Addresses are the RodOD's. 0, or -1 after a message; what came before the failure has been done.
int request_read(uint32_t address, std::span<uint32_t> out);
int request_write(uint32_t address, std::span<const uint32_t> data);
int request_entries(uint8_t type, uint32_t first, uint32_t entry_dwords, std::span<uint32_t> out);

}
