// Which ring a received packet goes to: the VNIC's entry, its hash context, the indirection table and the ring groups.
#pragma once
#include "chip/lm_device.h"

struct lm_vnic_lookup_req_t {
    enum : uint8_t { is_vf = 0x04, by_default_ring = 0x08, by_load_balance = 0x10, by_rss = 0x20, by_cos = 0x40 };

    uint8_t flags = 0, pf_num = 0;
    uint16_t vf_num = 0;
    uint8_t rss_context = 0, cos_context = 0;
    uint16_t mru = 0;
    uint16_t default_ring = 0; // a completion ring; one that the chip doesn't have becomes 0

    // The chip's own: they share their bits with the default ring, the MRU or the contexts.
    uint32_t extra = 0;
    uint16_t extra_mru = 0;
};

struct lm_cring_lookup_req_t {
    uint16_t rx_ring = 0, cmp_ring = 0, agg_ring = 0, second_rx_ring = 0;

    // Only the wide entries have room for these, and only a valid one holds the others.
    bool valid = false, second_valid = false;
    uint8_t extra_low = 0;
    uint16_t extra_high = 0;
};

void lm_set_vnic_lookup(lm_device& device, uint32_t index, const lm_vnic_lookup_req_t& entry);
void lm_set_cring_lookup(lm_device& device, uint32_t index, const lm_cring_lookup_req_t& group);

namespace driver {

void steer_as_set(lm_device& device); // at a load: by the first of RSS, CoS and load balance that is on

}

// Each keeps its values in the settings and programs the chip at once; groups of rings that have no ids yet are left
// out. -1, and nothing changed: no receive ring, or no such context or tuple.
int um_set_lmdev_rss(lm_device& device, const std::array<uint8_t, 40>& key, uint32_t context, uint32_t tuple_index,
                     uint8_t tuple_value);
int um_set_lmdev_hash_key(lm_device& device, const std::array<uint8_t, 42>& key, uint8_t context);
int um_set_lmdev_cos(lm_device& device, uint8_t config, uint8_t default_cos, uint8_t context);
