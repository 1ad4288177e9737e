// The second stage: a packet's profile says which lookups are made, with which keys.
#pragma once
#include "classify/lookups/tcam.h"

// A key of the profile TCAM of p4 chips. A value stands at the number of its presence bit.
struct cfa_profile_key_t {
    static constexpr uint8_t function = 26;

    uint32_t present = 0;
    std::array<uint8_t, 28> values{};
};

classify::ternary lm_cfa_pack_prof_tcam_key(const cfa_profile_key_t& key);

// With any index but any_index the entry is that of the key's profile function.
int lm_cfa_add_prof_tcam_record(lm_device& device, classify::engine side, const cfa_profile_key_t& key, uint32_t index,
                                uint32_t& taken);

// Before p4: each lookup is switched on with a profile id, or off. 1 on p4 chips, which have no such table.
int lm_cfa_cfg_prof_lookup(lm_device& device, classify::engine side, uint32_t index, std::optional<uint8_t> em_profile,
                           std::optional<uint8_t> tcam_profile);

// The short number by which keys name the upper half of an IPv6 address. A full table starts anew.
uint8_t lm_cfa_add_ipv6sn_record(lm_device& device, classify::engine side, uint64_t prefix,
                                 uint64_t mask = ~uint64_t{0});

namespace classify {

// These tell the lookup's profile its key type, on any chip. NUMBERED: the exact-match presence bits of the IPv6
// addresses that the key has by their numbers.
int use_em_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint16_t fields, uint32_t numbered,
               uint32_t index);
int use_wildcard_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t numbered, bool beside_em,
                     uint32_t index);

}
