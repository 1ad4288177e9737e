// Reads and writes several dwords in a row through the host's register window.
#pragma once
#include <cstdint>
#include <span>

namespace debug {

// These functions return 0, or another value if they fail. They also fail if the adapter has left the bus. Without this
// check nobody would notice, because reads then return all ones and writes have no effect.
int window_read(uint32_t offset, std::span<uint32_t> out);
int window_write(uint32_t offset, std::span<const uint32_t> data);

}
