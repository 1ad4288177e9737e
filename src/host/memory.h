// Memory that an adapter can reach. A block's address is its physical address too.
#pragma once
#include <cstddef>

// Zeroed. Null when there is none, with a trace that names the module (TAG) and the place that asked.
void* os_if_alloc_pcontig(size_t size, size_t align, const char* tag, const char* function = __builtin_FUNCTION(),
                          int line = __builtin_LINE());
void os_if_free_pcontig(const void* block);
