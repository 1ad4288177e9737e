// Programs the tables by which the chip chooses a ring for each received frame: the table of VNICs, their contexts, the
// indirection table, and the ring groups.
#pragma once
#include "chip/lm_device.h"

// An entry of the table of VNICs. A VNIC is a virtual network interface of the chip, which receives frames.
struct lm_vnic_lookup_req_t {
    enum : uint8_t { is_vf = 0x04, by_default_ring = 0x08, by_load_balance = 0x10, by_rss = 0x20, by_cos = 0x40 };

    uint8_t flags = 0, pf_num = 0;
    uint16_t vf_num = 0;
    uint8_t rss_context = 0, cos_context = 0;
    uint16_t mru = 0;
    uint16_t default_ring = 0; // a completion ring; if the chip doesn't have this ring, 0 is written

    // Bits that are set in the entry in addition to those of the members above. The chip's entry has no separate place
    // for them: `extra` shares bits with the default ring or the contexts, and `extra_mru` with the MRU. On chips with
    // the property p45, `extra_mru` isn't written.
    uint32_t extra = 0;
    uint16_t extra_mru = 0;
};

// An entry of the table of ring groups. A ring group names the rings that a received frame uses: the receive ring and
// the aggregation ring have the buffers for the frame, and the completion ring reports the frame to the driver.
struct lm_cring_lookup_req_t {
    uint16_t rx_ring = 0, cmp_ring = 0, agg_ring = 0, second_rx_ring = 0;

    // Only chips with the property p45 have these fields. They are written only if "valid" is set.
    bool valid = false, second_valid = false;
    uint8_t extra_low = 0;
    uint16_t extra_high = 0;
};

void lm_set_vnic_lookup(lm_device& device, uint32_t index, const lm_vnic_lookup_req_t& entry);
void lm_set_cring_lookup(lm_device& device, uint32_t index, const lm_cring_lookup_req_t& group);

namespace driver {

// Programs the tables when the driver is loaded. Received frames are spread over the rings by RSS, by class of service
// or by load balancing. If the settings switch on several of these, the first one in this order is used. If they switch
// on none, all frames go to the first ring.
void steer_as_set(lm_device& device);

}

// Each of these functions stores its values in the settings, and also writes them to the chip immediately. The values
// for RSS are only written while RSS is on. Ring groups whose rings have no ids yet aren't written. The functions
// return 0. If there is no receive ring, or if the context or tuple doesn't exist, they return -1 and change nothing.
int um_set_lmdev_rss(lm_device& device, const std::array<uint8_t, 40>& key, uint32_t context, uint32_t tuple_index,
                     uint8_t tuple_value);
int um_set_lmdev_hash_key(lm_device& device, const std::array<uint8_t, 42>& key, uint8_t context);
int um_set_lmdev_cos(lm_device& device, uint8_t config, uint8_t default_cos, uint8_t context);
