// The flows' counters: a frame adds to its record's, and soon the engine hands what has come together to the host.
#pragma once
#include "adapter/lookups/engine.h"
#include <set>

namespace adapter {

class FlowCounters {
public:
    // Takes records of two words, and hands them on to the host.
    using Sink = std::function<void(formats::bytes records)>;

    FlowCounters(Chip& board, Sink host) : chip(board), sink(std::move(host)) {}

    void count(const Engine& engine, uint32_t counter, size_t bytes);

private:
    void eject();

    Chip& chip;
    const Sink sink;
    std::set<std::pair<Engine::Side, uint32_t>> changed;
};

}
