// Exact-match lookups: finds the record that belongs to a key. The engine computes two hashes of the key. They say
// where the record can be, in the engine's own memory or in host memory.
#pragma once
#include "adapter/lookups/engine.h"

namespace adapter {

// What the record of a key contains: the pointer to an action record, and the priority of this match.
struct Match {
    uint32_t action, priority;
};

struct ExactKey {
    std::array<uint8_t, 56> bytes;
    uint16_t bits;
};

struct Hashes {
    uint32_t crc, lookup3;
};
Hashes hashes_of(const Engine& engine, const ExactKey& key);

std::optional<Match> find_exact(const Engine& engine, const ExactKey& key, const Hashes& hashes);
std::optional<Match> find_in_host(const Engine& engine, uint32_t partition, const ExactKey& key, const Hashes& hashes);

}
