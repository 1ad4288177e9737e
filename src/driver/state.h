// What the driver core keeps of a function, beside its settings and rings.
#pragma once
#include "chip/lm_device.h"

namespace driver {

inline constexpr uint8_t first_pf_interface = 4, first_vf_interface = 20; // svif, by either road

struct state {
    uint32_t load_code = 0; // what the management processor answered to the load
    bool load_done = false, common_init_done = false;

    // From the firmware's bring-up.
    uint16_t fid = 0, rss_ctx_id = 0;
    uint32_t dflt_vnic_id = 0;
    uint64_t l2_filter_id = 0;
    std::vector<uint16_t> ring_group_ids;

    // From the direct one.
    std::vector<uint32_t> rx_l2_ctxt_idx; // the L2 contexts for the function's own address
};

inline state& state_of(lm_device& device) { return chip::made(device.driver); }

}
