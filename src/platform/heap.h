// The ordinary memory of the process.
#pragma once
#include <cstddef>

namespace platform {

// Asks the system in advance for BYTES of memory, because the tool will soon take this much in small pieces. This only
// saves time. It has no effect on a system without large pages, or with the allocator of a sanitiser.
void expect_heap_use(size_t bytes);

[[noreturn]] void out_of_memory(); // prints a message and ends the process

}
