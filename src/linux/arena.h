#pragma once
#include "platform/platform.h"
#include <map>

namespace platform {

// The memory that a simulated adapter can reach. It lies below 2 GiB, and at the same addresses in every run. The
// adapter uses the program's own addresses.
class Arena : public Memory {
public:
    explicit Arena(size_t size);
    ~Arena() override;
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    void* take(size_t size, size_t align = 64) override;
    bool give(const void* block) override;
    uint64_t dma_address(const void* place) const override { return reinterpret_cast<uintptr_t>(place); }
    std::span<uint8_t> at(uint64_t address, uint64_t size) const override;
    size_t blocks_taken() const { return blocks.size(); }

private:
    uint8_t* base = nullptr;
    size_t bytes;
    std::map<uint64_t, uint64_t> blocks; // The blocks in use: from a block's address to its size.
    // There is no free room below this address, so the search for room begins here.
    uint64_t full_below;
};

}
