// The road through the host's register window, for whole runs of dwords.
#pragma once
#include <cstdint>
#include <span>

namespace debug {

// 0, or not 0: also when the adapter has left the bus, where all ones are read and writes are lost.
int window_read(uint32_t offset, std::span<uint32_t> out);
int window_write(uint32_t offset, std::span<const uint32_t> data);

}
