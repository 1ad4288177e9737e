// What the traffic engine keeps of a function.
#pragma once
#include "traffic/descriptors.h"
#include "traffic/proto.h"
#include "traffic/rings/burst.h"

namespace traffic {

// An unload leaves nothing of it.
struct state {
    std::vector<descriptors> tx, rx, agg; // by ring, as the device's chains
    um_proto_t proto;
    uint32_t pushed = 0, push_completions = 0; // packets sent through the doorbell, and completions that say so
    bool crc_kept = false;                     // the chip leaves a frame's CRC in the buffers
    lm_blast_t blast;

    // Of the interrupt service.
    bool in_service = false;
    packet_list completed;
    uint64_t entries_taken = 0, debug_breaks = 0;
};

inline state& state_of(lm_device& device) { return chip::made(device.traffic); }

}
