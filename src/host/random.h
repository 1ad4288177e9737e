// Random numbers that a seed repeats on every host: the minimal standard generator, not the C library's.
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

inline random_numbers chance; // the tool's own, which a packet spec's randomSeed seeds

}
