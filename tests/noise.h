// Random numbers for the C++ test suites whose names end in Noise. `./test` always uses the same numbers. `./test fuzz`
// repeats these suites with other numbers each time.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <random>

class Noise {
public:
    uint32_t word() { return static_cast<uint32_t>(engine()); }
    uint32_t below(uint32_t limit) { return word() % limit; }

private:
    static uint32_t seed() {
        const char* const given = std::getenv("TDWX_SEED");
        return given ? static_cast<uint32_t>(std::atol(given)) : 1;
    }
    std::mt19937 engine{seed()};
};
