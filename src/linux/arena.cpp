#include "linux/arena.h"
#include "platform/heap.h"
#include <algorithm>
#include <cstring>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr uint64_t first_base = 0x20000000, base_step = 0x01000000, address_limit = 0x80000000;
constexpr uint64_t least_align = 64;

// How many bytes after the last block the address sanitiser watches. To watch all free memory would double the time
// that the tool needs to start.
constexpr uint64_t guard = 256 << 10;

uint64_t align_up(uint64_t address, uint64_t align) { return (address + align - 1) & ~(align - 1); }

uint8_t* reserve(size_t bytes) {
    constexpr int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE;

    for (uint64_t address = first_base; bytes <= address_limit - address; address += base_step) {
        void* const wanted = reinterpret_cast<void*>(address);
        void* const memory = mmap(wanted, bytes, PROT_READ | PROT_WRITE, flags, -1, 0);
        if (memory == wanted) return static_cast<uint8_t*>(memory);
        if (memory != MAP_FAILED) munmap(memory, bytes); // an old kernel may place the memory elsewhere
    }
    return nullptr;
}

// Fills the block with zeros. For a large block, whole pages are returned to the system instead, which fills them with
// zeros when they are used again. So a large block costs no time before it is used.
void clear(uint8_t* block, size_t size) {
    static const uint64_t page = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    const auto start = reinterpret_cast<uintptr_t>(block);
    const uint64_t head = align_up(start, page) - start, tail = (start + size) % page;

    if (size < 8 * page || madvise(block + head, size - head - tail, MADV_DONTNEED) != 0) {
        std::memset(block, 0, size);
        return;
    }
    std::memset(block, 0, head);
    std::memset(block + size - tail, 0, tail);
}

}

Arena::Arena(size_t size) : base(reserve(size)), bytes(size), full_below(reinterpret_cast<uintptr_t>(base)) {
    if (!base) out_of_memory();
}

Arena::~Arena() {
    ASAN_UNPOISON_MEMORY_REGION(base, bytes);
    munmap(base, bytes);
}

void* Arena::take(size_t size, size_t align) {
    if (size == 0 || size > bytes || align > bytes) return nullptr;

    auto after = blocks.lower_bound(full_below);
    for (; after != blocks.end() && after->first == full_below; ++after)
        full_below = align_up(after->first + after->second, least_align);

    align = std::max(align, least_align);
    uint64_t start = align_up(full_below, align);
    for (; after != blocks.end() && after->first < start + size; ++after)
        start = align_up(after->first + after->second, align);

    const uint64_t end = reinterpret_cast<uintptr_t>(base) + bytes;
    if (start + size > end) return nullptr;

    blocks.emplace_hint(after, start, size);
    auto* const block = reinterpret_cast<uint8_t*>(start);
    if (after == blocks.end()) ASAN_POISON_MEMORY_REGION(block + size, std::min(guard, end - start - size));
    ASAN_UNPOISON_MEMORY_REGION(block, size);
    clear(block, size);
    return block;
}

bool Arena::give(const void* block) {
    const auto taken = blocks.find(reinterpret_cast<uintptr_t>(block));
    if (taken == blocks.end()) return false;

    ASAN_POISON_MEMORY_REGION(block, taken->second);
    full_below = std::min(full_below, taken->first);
    blocks.erase(taken);
    return true;
}

std::span<uint8_t> Arena::at(uint64_t address, uint64_t size) const {
    auto block = blocks.upper_bound(address);
    if (block == blocks.begin()) return {};

    --block;
    const uint64_t offset = address - block->first;
    if (offset > block->second || size > block->second - offset) return {};
    return {reinterpret_cast<uint8_t*>(address), size};
}

}
