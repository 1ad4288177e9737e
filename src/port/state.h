// What the port code keeps of a function.
#pragma once
#include "port/macro.h"
#include "port/phy.h"

namespace port {

struct state {
    vlink_params_t link_params;
    bool speed_from_config = false;    // the board's link configuration counts, whatever is asked for
    bool flow_follows_autoneg = false; // with an automatic speed the flow control is negotiated too
    enum { single, in_sequence, stalled } accesses = single; // see port::sequence
    firmware_window phy_firmware;
    macro shared; // in use in a chip's first function only: see macro_of
};

inline state& state_of(lm_device& device) { return chip::made(device.port); }

}
