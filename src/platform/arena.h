#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>

namespace platform {

// Returns the address at which the adapter reaches MEMORY, a place in the arena. Here that is the program's own
// address. A host whose adapters use other addresses translates them in this function, and back in Arena::at.
inline uint64_t dma_address(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// The memory that an adapter can reach: below 2 GiB, at the same addresses in every run.
class Arena {
public:
    explicit Arena(size_t size);
    ~Arena();
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    void* take(size_t size, size_t align = 64);                   // zeroed; null when there is none
    bool give(const void* block);                                 // false: no such block
    std::span<uint8_t> at(uint64_t address, uint64_t size) const; // empty unless one block holds it all
    size_t blocks_taken() const { return blocks.size(); }

private:
    uint8_t* base = nullptr;
    size_t bytes;
    std::map<uint64_t, uint64_t> blocks; // taken: address to size
    uint64_t full_below;                 // no room before this address: where a search begins
};

}
