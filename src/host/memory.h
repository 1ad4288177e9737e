// Memory that an adapter can reach by DMA.
#pragma once
#include <cstddef>
#include <cstdint>

// Returns a block of zeros. If there is no room, it returns null, and prints a line of the trace with TAG (the name of
// the module) and the place of the call.
void* os_if_alloc_pcontig(size_t size, size_t align, const char* tag, const char* function = __builtin_FUNCTION(),
                          int line = __builtin_LINE());
void os_if_free_pcontig(const void* block);

namespace host {

// Returns the address at which the adapter reaches PLACE, which must be in memory for DMA.
uint64_t dma_address(const void* place);

}
