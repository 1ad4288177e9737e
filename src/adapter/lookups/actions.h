// The last stage: what the record that a frame has found does with it.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/flow_counters.h"

namespace adapter {

// Where a frame goes, and each copy of it: a VNIC, or on the transmit side a map of ports. Nowhere if it is dropped.
using Targets = std::vector<uint32_t>;

inline constexpr uint32_t drop_count = 0x6EC; // of an engine: frames and copies

// For one frame.
class Actions {
public:
    Actions(const Engine& own, FlowCounters& flow_counters) : engine(own), counters(flow_counters) {}

    Targets act(uint32_t pointer, size_t frame_bytes);
    uint32_t encapsulation = 0; // the pointer of the record that was followed last; 0: none

private:
    struct Record;
    std::optional<Record> record_at(uint32_t pointer) const;
    void obey(uint32_t pointer);
    void follow(const Record& record);
    void mirror(uint32_t which, bool dropped);
    void replicate(uint32_t pointer);

    const Engine& engine;
    FlowCounters& counters;
    size_t bytes = 0;
    Targets targets;
};

}
