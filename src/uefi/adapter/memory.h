#pragma once
#include "platform/platform.h"

namespace uefi {

// The memory that the simulated adapters reach by DMA: all memory of the computer.
class AllMemory : public platform::Memory {
public:
    AllMemory();

    void* take(size_t, size_t) override { return nullptr; }
    bool give(const void*) override { return false; }
    uint64_t dma_address(const void* place) const override { return reinterpret_cast<uintptr_t>(place); }
    std::span<uint8_t> at(uint64_t address, uint64_t size) const override;

private:
    struct Part {
        uint64_t start, end;
    };
    std::vector<Part> parts; // between them there are registers, or nothing
};

}
