// Keys as the engine forms them from a packet, and the two hashes by which it finds an exact one.
#pragma once
#include "classify/lookups/tcam.h"

namespace classify {

// A key is kept as one long number, lowest word first: its first bit is the number's highest.
struct em_key {
    static constexpr uint16_t room = 448;

    std::array<uint32_t, room / 32> words{};
    uint16_t bits = 0;
    uint16_t fields = 0; // a bit for each part of the layout that was given
};

struct wildcard_key {
    static constexpr uint16_t slice_bits = 80;

    std::array<uint32_t, 4 * slice_bits / 32> data{}, mask{};
    uint32_t numbered = 0; // the exact-match presence bits of the IPv6 addresses that it has by their numbers

    ternary slice(uint32_t number) const;
};

em_key pack_em_key(const cfa_lookup_t& lookup, generation chip); // without bits if there is no such key type

uint8_t wildcard_slices(uint8_t key_id); // 0: there is no such key type
// Gives the key's IPv6 prefix its number, and packs it.
wildcard_key build_wildcard_key(lm_device& device, engine side, cfa_lookup_t lookup);

enum hash_kind : uint8_t { crc_hash, lookup3_hash };
inline constexpr uint32_t kept_hash_bits = 0x7FFFFFF; // what a receive completion tells of a hash
uint32_t hash_of(lm_device& device, engine side, const em_key& key, hash_kind kind);

}

// Gives the key's IPv6 prefixes their numbers, packs it, and tells its profile. INDEX is the profile's.
std::optional<classify::em_key> lm_cfa_build_em_key(lm_device& device, classify::engine side, cfa_lookup_t lookup,
                                                    uint32_t index);

uint32_t hashword(std::span<const uint32_t> words, uint32_t initval); // of lookup3

inline constexpr uint32_t lkup_lkup3_init_cfg = 0x1000404, lkup_em_seed_mem = 0x1030000; // the hashes' seeds
