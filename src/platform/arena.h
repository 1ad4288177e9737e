#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <span>

namespace platform {

// Returns the address at which the adapter reaches MEMORY, a place in the arena. Here that is the program's own
// address. A host whose adapters use other addresses translates them in this function, and back in Arena::at.
inline uint64_t dma_address(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// The memory that an adapter can reach by DMA. It lies below 2 GiB, and at the same addresses in every run.
class Arena {
public:
    explicit Arena(size_t size);
    ~Arena();
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    // returns a block of zeros, or null if there is no room for it
    void* take(size_t size, size_t align = 64);
    // frees a block; returns false if there is no such block
    bool give(const void* block);
    // the SIZE bytes at ADDRESS; empty if they don't lie within one block
    std::span<uint8_t> at(uint64_t address, uint64_t size) const;
    size_t blocks_taken() const { return blocks.size(); }

private:
    uint8_t* base = nullptr;
    size_t bytes;
    std::map<uint64_t, uint64_t> blocks; // The blocks in use: from a block's address to its size.
    // There is no free room below this address, so the search for room begins here.
    uint64_t full_below;
};

}
