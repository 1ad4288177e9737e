// The number of rings, PCI functions and table entries of each chip, and the sizes of its memories. A chip is found by
// its configuration id. For an unknown id, all numbers are 0.
#pragma once
#include "formats/chip_cfg.h"

namespace chip {

struct sizes {
    uint8_t ports; // 0 if only the firmware can program the chip, and not the tool itself
    uint32_t functions, vfs;
    uint32_t clients, aggregation, completion;         // the numbers of ring ids; a client has one receive ring
    uint32_t tx_bytes, tx_queues, rx_bytes, rx_queues; // of the managers of the transmit and receive buffers
    // The size in bytes of the memory of the RodOD, the processor that runs the firmware, or 0 if it isn't known.
    uint32_t scratchpad;
};
const sizes& sizes_of(uint32_t chip_cfg_id);

// The number of entries in each table of one classification engine.
struct cfa_sizes {
    uint32_t interfaces, l2_contexts, profiles, em_rows, wildcards, ipv6_prefixes, sources, bridge;
};
const cfa_sizes& cfa_sizes_of(uint32_t chip_cfg_id);

}
