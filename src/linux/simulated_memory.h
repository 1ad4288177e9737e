#pragma once
#include "platform/arena.h"

namespace platform {

// The memory that a simulated adapter can reach. It lies below 2 GiB, and at the same addresses in every run. The
// adapter uses the program's own addresses.
class SimulatedMemory : public Arena {
public:
    explicit SimulatedMemory(size_t size) : SimulatedMemory(reserve(size)) {}
    ~SimulatedMemory() override;
    SimulatedMemory(const SimulatedMemory&) = delete;
    SimulatedMemory& operator=(const SimulatedMemory&) = delete;

private:
    explicit SimulatedMemory(std::span<uint8_t> reserved);
    static std::span<uint8_t> reserve(size_t size);
    void clear(std::span<uint8_t> block) override;

    const std::span<uint8_t> room;
};

}
