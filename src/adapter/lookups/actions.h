// The last stage of a classification engine, the part of the chip that decides where a frame is sent. This stage
// carries out the action record that the lookups have found for the frame.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/flow_counters.h"
#include "adapter/packets/ways.h"

namespace adapter {

// The places where a frame and its copies are sent. The list is empty if the frame is dropped.
using Targets = std::vector<Target>;

inline constexpr uint32_t drop_count = 0x6EC; // register of an engine that counts dropped frames and copies

// Carries out the actions for one frame. Each frame needs a new object.
class Actions {
public:
    Actions(const Engine& own, FlowCounters& flow_counters, const Subject& frame)
        : engine(own), counters(flow_counters), subject(frame) {}

    Targets act(uint32_t pointer);
    uint32_t encapsulation = 0; // pointer to the tunnel headers that the last record asks for, or 0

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
