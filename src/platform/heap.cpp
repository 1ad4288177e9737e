#include "platform/heap.h"
#include <cstdio>
#include <cstdlib>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

void platform::out_of_memory() {
    std::fputs("Out of memory, or of the address space that \"ulimit -v\" allows.\n", stderr);
    std::exit(EXIT_FAILURE);
}

// Takes one large block, has the system fill it with memory at once, and frees it again. After that, the allocator
// takes the next small pieces from this memory.
void platform::expect_heap_use(size_t bytes) {
    const int kept = static_cast<int>(2 * bytes);
    if (!mallopt(M_MMAP_THRESHOLD, kept) || !mallopt(M_TRIM_THRESHOLD, kept)) return;

    void* block = nullptr;
    if (posix_memalign(&block, static_cast<size_t>(sysconf(_SC_PAGESIZE)), bytes) != 0) return;
    madvise(block, bytes, MADV_HUGEPAGE);
    madvise(block, bytes, MADV_POPULATE_WRITE);
    std::free(block);
}
