// What this module remembers for each PCI function.
#pragma once
#include "traffic/descriptors.h"
#include "traffic/proto.h"
#include "traffic/rings/burst.h"

namespace traffic {

// All of this is reset when the driver is unloaded.
struct state {
    std::vector<descriptors> tx, rx, agg; // one element for each ring of the device
    um_proto_t proto;
    // The number of packets that were sent through the doorbell, and of completions that confirm this.
    uint32_t pushed = 0, push_completions = 0;
    bool crc_kept = false; // whether the chip leaves the CRC of a received frame in the buffer
    lm_blast_t blast;

    // These members are used while completions are handled (see service.h).
    bool in_service = false;
    packet_list completed;
    uint64_t entries_taken = 0, debug_breaks = 0;
};

inline state& state_of(lm_device& device) { return chip::made(device.traffic); }

}
