// Counts the frames and bytes of each flow. Soon after a counter has changed, the engine sends its value to the host.
#pragma once
#include "adapter/lookups/engine.h"
#include <set>

namespace adapter {

class FlowCounters {
public:
    // A function that sends records to the host. Each record has two 32-bit words.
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
