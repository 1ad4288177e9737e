// What this module stores for each PCI function.
#pragma once
#include "port/macro.h"
#include "port/phy.h"

namespace port {

struct state {
    vlink_params_t link_params;
    bool speed_from_config = false;                          // use the speed from the NVRAM, not the requested one
    bool flow_follows_autoneg = false;                       // if the speed is negotiated, the flow control is too
    enum { single, in_sequence, stalled } accesses = single; // see port::sequence
    firmware_window phy_firmware;
    macro shared; // only used in a chip's first function: see macro_of
};

inline state& state_of(lm_device& device) { return chip::made(device.port); }

}
