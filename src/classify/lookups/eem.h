// External exact match (EEM): hash tables and records in the host's memory.
#pragma once
#include "classify/lookups/keys.h"
#include "classify/state.h"

namespace classify {

// Takes the memory that the side's settings ask for, until the unload, and shows it to the engine.
int set_up_eem(lm_device& device, engine side);

}

// The entry of the engine's cache of pending flows that has this hash, under MASK.
std::optional<uint8_t> lm_cfa_check_eem_cache(lm_device& device, classify::engine side, uint32_t hash,
                                              classify::hash_kind kind, uint32_t mask);

struct cfa_eem_tcam_entry_t {
    classify::em_key key;
    uint16_t action;
    uint8_t priority;
};
// Without an ENTRY the data stay, and only the masks are written.
void lm_cfa_wr_eem_tcam(lm_device& device, classify::engine side, uint8_t index, const cfa_eem_tcam_entry_t* entry);
