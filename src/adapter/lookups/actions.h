// The last stage: what the record that a frame has found does with it.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/flow_counters.h"
#include "adapter/packets/ways.h"

namespace adapter {

using Targets = std::vector<Target>; // of a frame and its copies; empty if it is dropped

inline constexpr uint32_t drop_count = 0x6EC; // of an engine: frames and copies

// For one frame.
class Actions {
public:
    Actions(const Engine& own, FlowCounters& flow_counters, const Subject& frame)
        : engine(own), counters(flow_counters), subject(frame) {}

    Targets act(uint32_t pointer);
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
    const Subject& subject;
    Targets targets;
};

}
