#pragma once
#include "platform/platform.h"
#include <map>

namespace platform {

// Divides one piece of memory, which the adapter can reach, into blocks. The adapter's addresses for this memory may
// differ from the program's, but always by the same number.
class Arena : public Memory {
public:
    // ADAPTER is the address at which the adapter reaches the first byte of ROOM.
    Arena(std::span<uint8_t> room, uint64_t adapter);

    void* take(size_t size, size_t align = 64) override;
    bool give(const void* block) override;
    uint64_t dma_address(const void* place) const override { return reinterpret_cast<uintptr_t>(place) + distance; }
    std::span<uint8_t> at(uint64_t address, uint64_t size) const override;
    size_t blocks_taken() const { return blocks.size(); }

protected:
    virtual void clear(std::span<uint8_t> block); // fills it with zeros

private:
    const uint64_t start, end, distance; // DISTANCE is added to a program's address to get the adapter's
    std::map<uint64_t, uint64_t> blocks; // The blocks in use: from a block's address to its size.
    // There is no free room below this address, so the search for room begins here.
    uint64_t full_below;
};

}
