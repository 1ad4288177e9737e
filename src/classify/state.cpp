#include "classify/state.h"
#include "device/device.h"

namespace classify {

namespace {

lm_device& first_function(lm_device& device) {
    const platform::Location at = device.pci_io.location();
    for (pci_dev_info_t* const function : br_devices()) {
        const platform::Location& there = function->pci_info.location;
        if (function->device && there.segment == at.segment && there.bus == at.bus) return *function->device;
    }
    return device;
}

}

cfa_dev_state_t& tables_of(lm_device& device, engine side) {
    auto& shared = chip::made(device.classify).adapter;
    if (!shared) {
        auto& first = chip::made(first_function(device).classify).adapter;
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
