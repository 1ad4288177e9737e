#include "classify/state.h"
#include "device/adapter.h"

namespace classify {

cfa_dev_state_t& tables_of(lm_device& device, engine side) {
    auto& shared = chip::made(device.classify).adapter;
    if (!shared) {
        auto& first = chip::made(device::first_function(device).classify).adapter;
        chip::made(first);
        shared = first;
    }
    return (*shared)[side];
}

cfa_lookup_t staged_lookup(lm_device& device, engine side, lookup_kind kind) {
    const flow_key& key = state_of(device).keys[kind];
    const engine_state& own = state_of(device, side);
    return {key.key_id, own.keys[kind].mask, key.fields, own.profile};
}

}
