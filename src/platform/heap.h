// The ordinary heap of the process.
#pragma once
#include <cstddef>

namespace platform {

// Says that so much will be taken in small pieces at once. Only a hint: where the system knows neither large pages nor
// pages in advance, or the allocator is a sanitiser's, nothing changes.
void expect_heap_use(size_t bytes);

[[noreturn]] void out_of_memory(); // ends the process with a word

}
