#include "linux/simulated_memory.h"
#include "platform/heap.h"
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>
#include <unistd.h>

namespace platform {

SimulatedMemory::SimulatedMemory(std::span<uint8_t> reserved)
    : Arena(reserved, reinterpret_cast<uintptr_t>(reserved.data())), room(reserved) {}

SimulatedMemory::~SimulatedMemory() {
    ASAN_UNPOISON_MEMORY_REGION(room.data(), room.size());
    munmap(room.data(), room.size());
}

std::span<uint8_t> SimulatedMemory::reserve(size_t size) {
    constexpr uint64_t first_base = 0x20000000, base_step = 0x01000000, address_limit = 0x80000000;
    constexpr int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE;

    for (uint64_t address = first_base; size <= address_limit - address; address += base_step) {
        void* const wanted = reinterpret_cast<void*>(address);
        void* const memory = mmap(wanted, size, PROT_READ | PROT_WRITE, flags, -1, 0);
        if (memory == wanted) return {static_cast<uint8_t*>(memory), size};
        if (memory != MAP_FAILED) munmap(memory, size); // an old kernel may place the memory elsewhere
    }
    out_of_memory();
}

// Fills a block with zeros. The whole pages of a large block are given back to the system, which fills them with zeros
// when they are used again. So a large block costs no time before it is used.
void SimulatedMemory::clear(std::span<uint8_t> block) {
    static const size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    const size_t head = -reinterpret_cast<uintptr_t>(block.data()) % page;
    const size_t tail = (block.size() - head) % page;

    if (block.size() < 8 * page || madvise(block.data() + head, block.size() - head - tail, MADV_DONTNEED) != 0)
        return Arena::clear(block);
    Arena::clear(block.first(head));
    Arena::clear(block.last(tail));
}

}
