// Exact match: the two hashes of a key lead to its record, which is in the engine's memory or in host memory.
#pragma once
#include "adapter/lookups/engine.h"

namespace adapter {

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
