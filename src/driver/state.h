// Data that the driver keeps about a PCI function while it is loaded. The function's settings and rings are in
// lm_device.
#pragma once
#include "chip/lm_device.h"

namespace driver {

// The svif of the first physical function and of the first virtual one. A svif is the number of the source that a frame
// comes from.
inline constexpr uint8_t first_pf_interface = 4, first_vf_interface = 20;

struct state {
    uint32_t load_code = 0; // always 264: this function loads as if it were the only one
    bool load_done = false, common_init_done = false;

    // What the firmware has reported when it was asked to start the PCI function. Without the firmware, the tool sets
    // only the fid.
    uint16_t fid = 0, rss_ctx_id = 0;
    uint32_t dflt_vnic_id = 0;
    uint64_t l2_filter_id = 0;
    std::vector<uint16_t> ring_group_ids;

    // What the tool has set up when it started the PCI function without the firmware.
    std::vector<uint32_t> rx_l2_ctxt_idx; // the entries of the L2 context table for the PCI function's own address
};

inline state& state_of(lm_device& device) { return chip::made(device.driver); }

}
