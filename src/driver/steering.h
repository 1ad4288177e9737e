// Chooses the ring that a received frame goes to. The chip finds it in several tables: the entry of the VNIC, its
// context, the indirection table, and the groups of rings.
#pragma once
#include "chip/lm_device.h"

// An entry of the table of VNICs, the virtual interfaces that receive frames.
struct lm_vnic_lookup_req_t {
    enum : uint8_t { is_vf = 0x04, by_default_ring = 0x08, by_load_balance = 0x10, by_rss = 0x20, by_cos = 0x40 };

    uint8_t flags = 0, pf_num = 0;
    uint16_t vf_num = 0;
    uint8_t rss_context = 0, cos_context = 0;
    uint16_t mru = 0;
    uint16_t default_ring = 0; // a completion ring; if the chip doesn't have this ring, 0 is written

    // Further bits of the entry. The chip has them in the same places as the default ring, the MRU and the contexts.
    uint32_t extra = 0;
    uint16_t extra_mru = 0;
};

// A group of rings that work together.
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

// Programs the chip at a load. Frames are spread by RSS, by class of service or by load balancing: the first of these
// that the settings switch on. If none is on, they go to the first ring.
void steer_as_set(lm_device& device);

}

// Each of these functions stores its values in the settings, and programs the chip at once. Groups whose rings have no
// ids yet are left out. They return 0, or -1 if there is no receive ring, or no such context or tuple; nothing is
// changed then.
int um_set_lmdev_rss(lm_device& device, const std::array<uint8_t, 40>& key, uint32_t context, uint32_t tuple_index,
                     uint8_t tuple_value);
int um_set_lmdev_hash_key(lm_device& device, const std::array<uint8_t, 42>& key, uint8_t context);
int um_set_lmdev_cos(lm_device& device, uint8_t config, uint8_t default_cos, uint8_t context);
