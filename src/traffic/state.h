// What the traffic engine keeps of a function.
#pragma once
#include "traffic/descriptors.h"
#include "traffic/proto.h"

namespace traffic {

// An unload leaves nothing of it.
struct state {
    std::vector<descriptors> tx, rx, agg; // by ring, as the device's chains
    um_proto_t proto;
    uint32_t pushed = 0, push_completions = 0; // packets sent through the doorbell, and completions that say so
};

inline state& state_of(lm_device& device) { return chip::made(device.traffic); }

}
