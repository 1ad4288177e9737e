// Builds the keys that the engine forms from a packet's fields, and computes the two hashes by which the engine finds
// an exact-match key.
#pragma once
#include "classify/lookups/tcam.h"

namespace classify {

// The key is stored as one long number, lowest word first. The key's first bit is the number's highest bit.
struct em_key {
    static constexpr uint16_t room = 448;

    std::array<uint32_t, room / 32> words{};
    uint16_t bits = 0;
    uint16_t fields = 0; // bit N is set if the N-th part of the key's layout was given
};

struct wildcard_key {
    static constexpr uint16_t slice_bits = 80;

    std::array<uint32_t, 4 * slice_bits / 32> data{}, mask{};
    // In this key, short numbers may replace the upper halves of IPv6 addresses (see lm_cfa_add_ipv6sn_record). This
    // member has the exact-match presence bits of the addresses for which this was done.
    uint32_t numbered = 0;

    ternary slice(uint32_t number) const;
};

// Packs the fields of an exact-match key. If there is no such key type, the result has 0 bits.
em_key pack_em_key(const cfa_lookup_t& lookup, engine_generation chip);

uint8_t wildcard_slices(uint8_t key_id); // the number of 80-bit slices; 0 if there is no such key type
// Replaces the prefix of the key's IPv6 address by its short number where the key type has one, and returns the packed
// key.
wildcard_key build_wildcard_key(lm_device& device, engine side, cfa_lookup_t lookup);

enum hash_kind : uint8_t { crc_hash, lookup3_hash };
inline constexpr uint32_t kept_hash_bits = 0x7FFFFFF; // the part of a hash that a receive completion reports
uint32_t hash_of(lm_device& device, engine side, const em_key& key, hash_kind kind);

}

// Replaces the prefixes of the key's IPv6 addresses by their short numbers, packs the key, and enters the key type in
// the lookup's profile. INDEX is passed on to use_em_key. Returns nothing if there is no such key type, or if the
// profile can't be written.
std::optional<classify::em_key> lm_cfa_build_em_key(lm_device& device, classify::engine side, cfa_lookup_t lookup,
                                                    uint32_t index);
