// External exact match (EEM): the engine looks up keys in hash tables in the host's memory, which also holds the
// records of the flows.
#pragma once
#include "classify/lookups/keys.h"
#include "classify/state.h"

namespace classify {

// Tells the engine where its EEM tables are in the host's memory, if the driver's settings ask for such tables. The
// engine stops using the tables when the driver is unloaded. Returns 0, or 1 if a table is too large or has no memory.
int set_up_eem(lm_device& device, engine side);

}

// The engine keeps the flows whose lookup is still pending in a small cache. Returns the index of the cache entry that
// has this hash, or nothing. Only the bits in MASK are compared.
std::optional<uint8_t> lm_cfa_check_eem_cache(lm_device& device, classify::engine side, uint32_t hash,
                                              classify::hash_kind kind, uint32_t mask);

struct cfa_eem_tcam_entry_t {
    classify::em_key key;
    uint16_t action;
    uint8_t priority;
};
// Writes entry INDEX of the EEM TCAM. If ENTRY is null, the entry's data stay as they are, and only the masks are
// written.
void lm_cfa_wr_eem_tcam(lm_device& device, classify::engine side, uint8_t index, const cfa_eem_tcam_entry_t* entry);
