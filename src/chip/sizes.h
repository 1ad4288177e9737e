// How much of everything a chip has, by its configuration id. A chip that isn't known has zeros.
#pragma once
#include "formats/chip_cfg.h"

namespace chip {

struct sizes {
    uint8_t ports; // 0: the driver can't bring the chip up
    uint32_t functions, vfs;
    uint32_t clients, aggregation, completion;         // ring ids; a client has one receive ring
    uint32_t tx_bytes, tx_queues, rx_bytes, rx_queues; // of the buffer managers
    uint32_t scratchpad;                               // bytes of the RodOD's memory; 0: none that is known
};
const sizes& sizes_of(uint32_t chip_cfg_id);

// The entries of the tables of one classification engine.
struct cfa_sizes {
    uint32_t interfaces, l2_contexts, profiles, em_rows, wildcards, ipv6_prefixes, sources, bridge;
};
const cfa_sizes& cfa_sizes_of(uint32_t chip_cfg_id);

}
