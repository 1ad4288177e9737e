// Random numbers that are the same on every host for the same seed, which the C library doesn't promise. The generator
// is the one called "minimal standard".
#pragma once
#include <cstdint>

namespace host {

class random_numbers {
public:
    static constexpr uint32_t largest = 0x7FFFFFFF;

    void seed(uint32_t value) { state = value % largest != 0 ? value % largest : 1; }
    uint32_t next() { return state = static_cast<uint32_t>(uint64_t{state} * 16807 % largest); }
    uint32_t below(uint32_t limit) { return static_cast<uint32_t>(uint64_t{next()} * limit >> 31); }
    uint32_t between(uint32_t least, uint32_t most) {
        return least + static_cast<uint32_t>(uint64_t{next()} * (most - least) / largest);
    }

private:
    uint32_t state = 1;
};

// The generator of the tool itself. `randomSeed` in the description of a packet sets its seed.
inline random_numbers chance;

}
