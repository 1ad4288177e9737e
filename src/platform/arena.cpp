#include "platform/arena.h"
#include <algorithm>
#include <cstring>
#include <sanitizer/asan_interface.h>

namespace platform {

namespace {

constexpr uint64_t least_align = 64;

// How many bytes after the last block the address sanitiser watches. To watch all free memory would double the time
// that the tool needs to start.
constexpr uint64_t guard = 256 << 10;

uint64_t align_up(uint64_t address, uint64_t align) { return (address + align - 1) & ~(align - 1); }

}

Arena::Arena(std::span<uint8_t> room, uint64_t adapter)
    : start(reinterpret_cast<uintptr_t>(room.data())), end(start + room.size()), distance(adapter - start),
      full_below(start) {}

void* Arena::take(size_t size, size_t align) {
    if (size == 0 || size > end - start || align > end - start) return nullptr;

    auto after = blocks.lower_bound(full_below);
    for (; after != blocks.end() && after->first == full_below; ++after)
        full_below = align_up(after->first + after->second, least_align);

    align = std::max(align, least_align);
    uint64_t place = align_up(full_below, align);
    for (; after != blocks.end() && after->first < place + size; ++after)
        place = align_up(after->first + after->second, align);
    if (place + size > end) return nullptr;

    blocks.emplace_hint(after, place, size);
    auto* const block = reinterpret_cast<uint8_t*>(place);
    if (after == blocks.end()) ASAN_POISON_MEMORY_REGION(block + size, std::min(guard, end - place - size));
    ASAN_UNPOISON_MEMORY_REGION(block, size);
    clear({block, size});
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
    const uint64_t place = address - distance;
    auto block = blocks.upper_bound(place);
    if (block == blocks.begin()) return {};

    --block;
    const uint64_t offset = place - block->first;
    if (offset > block->second || size > block->second - offset) return {};
    return {reinterpret_cast<uint8_t*>(place), size};
}

void Arena::clear(std::span<uint8_t> block) { std::memset(block.data(), 0, block.size()); }

}
