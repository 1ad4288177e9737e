// The second stage of a classification engine (see engine.h) finds a packet's profile. The profile says which lookups
// the engine makes for the packet, and with which types of key.
#pragma once
#include "classify/lookups/tcam.h"

// A key of the profile TCAM, which only p4 chips have. Bit N of PRESENT says that the key compares values[N].
struct cfa_profile_key_t {
    static constexpr uint8_t function = 26;

    uint32_t present = 0;
    std::array<uint8_t, 28> values{};
};

classify::ternary lm_cfa_pack_prof_tcam_key(const cfa_profile_key_t& key);

// Writes an entry of the profile TCAM. If INDEX is any_index, a free entry is taken. With any other INDEX, the entry is
// chosen by the key's profile function. TAKEN receives the entry's number. Returns 0, or 1 if no entry is available.
int lm_cfa_add_prof_tcam_record(lm_device& device, classify::engine side, const cfa_profile_key_t& key, uint32_t index,
                                uint32_t& taken);

// Chooses the lookups for an entry of the profile table, which only chips before p4 have. A lookup is switched on if
// its profile id is given, and off if not. Returns 0, or 1 if the chip is a p4 or INDEX is too large.
int lm_cfa_cfg_prof_lookup(lm_device& device, classify::engine side, uint32_t index, std::optional<uint8_t> em_profile,
                           std::optional<uint8_t> tcam_profile);

// Returns the short number by which keys name PREFIX, the upper half of an IPv6 address. A new prefix is added to the
// engine's table of prefixes. If the table is full, its numbers are given out again from 0.
uint8_t lm_cfa_add_ipv6sn_record(lm_device& device, classify::engine side, uint64_t prefix);

namespace classify {

// Each lookup belongs to a profile. These functions enter the lookup's key type in its profile, on any chip. NUMBERED
// holds the exact-match presence bits of the IPv6 addresses whose prefix is replaced by a short number in the key. Each
// returns 0, or 1 if no entry is available for the profile.
int use_em_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint16_t fields, uint32_t numbered,
               uint32_t index);
int use_wildcard_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t numbered, bool beside_em,
                     uint32_t index);

}
