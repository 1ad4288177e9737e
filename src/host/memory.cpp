#include "host/memory.h"
#include "host/host.h"
#include "host/trace.h"

void* os_if_alloc_pcontig(size_t size, size_t align, const char* tag, const char* function, int line) {
    void* const block = host::current().memory.take(size, align);
    if (!block) {
        host::trace(trace_error, nullptr, "Failed to allocate %s bytes (phys. cont.): %s: %s: %d\n",
                    std::to_string(size).c_str(), tag, function, line);
    }
    return block;
}

void os_if_free_pcontig(const void* block) { host::current().memory.give(block); }

uint64_t host::dma_address(const void* place) { return current().memory.dma_address(place); }
