#include "classify/lookups/keys.h"
#include "classify/lookups/profiles.h"
#include "formats/crc.h"
#include <algorithm>
#include <bit>

using namespace classify;

namespace {

constexpr key_part first_byte{{}, 0, 8};
// The width of an IPv6 address that is shortened to its prefix's number and its lower half.
constexpr uint8_t numbered_width = 72;
constexpr size_t hashed_words = 13;

// The IPv6 addresses of a key. Their upper halves (prefixes) are replaced by short numbers, which are given out in this
// order.
constexpr key_field ipv6_addresses[] = {key_field::l3_ip6src, key_field::l3_ip6dst, key_field::tl3_ip6src,
                                        key_field::tl3_ip6dst};

// Writes a value into a key of TOTAL bits. The key's first bit is the highest bit of the number in WORDS.
void place(std::span<uint32_t> words, uint32_t total, const key_part& part, key_value value) {
    const auto low = static_cast<uint16_t>(total - part.start - part.width);
    const uint8_t lower = std::min<uint8_t>(part.width, 64);
    formats::set(words, {low, lower}, static_cast<uint64_t>(value));
    formats::set(words, {static_cast<uint16_t>(low + lower), static_cast<uint8_t>(part.width - lower)},
                 static_cast<uint64_t>(value >> 64));
}

uint8_t first_byte_of(const cfa_profile_t& profile) {
    return static_cast<uint8_t>(profile.ip_info << 6 | profile.profile_id);
}

bool has(const cfa_lookup_t& lookup, const key_part& part, lookup_kind kind) {
    return lookup.present & presence_of(part.name, kind);
}

// Replaces the upper half of each IPv6 address in the key by its short number, where the layout wants this. Returns the
// exact-match presence bits of these addresses.
uint32_t number_prefixes(lm_device& device, engine side, cfa_lookup_t& lookup, const key_layout& layout,
                         lookup_kind kind) {
    uint32_t numbered = 0;
    for (const key_field name : ipv6_addresses) {
        const auto part = std::ranges::find(layout.parts, name, &key_part::name);
        if (part == layout.parts.end() || part->width != numbered_width || !has(lookup, *part, kind)) continue;

        key_value& address = lookup.key[name];
        const uint8_t number = lm_cfa_add_ipv6sn_record(device, side, static_cast<uint64_t>(address >> 64));
        address = key_value{number} << 64 | static_cast<uint64_t>(address);
        numbered |= presence_of(name, exact_match);
    }
    return numbered;
}

uint32_t lm_cfa_em_crc_hash(lm_device& device, engine side, std::span<const uint32_t> key) {
    uint32_t folded = 0;
    for (const uint32_t word : key) folded ^= word ^ word >> 8 ^ word >> 16 ^ word >> 24;
    std::array<uint32_t, 2> seed;
    read(device, side, lkup_em_seed_mem + 8 * (folded & 0xFF), seed);

    std::vector<uint32_t> input(key.begin(), key.end());
    input.insert(seed[1] & 1 ? input.end() : input.begin(), seed[0]);
    return formats::crc32(formats::swapped_words(formats::bytes_of_row(input)));
}

// The hash function "lookup3".
uint32_t hashword(std::span<const uint32_t> words, uint32_t initval) {
    const uint32_t start = 0xDEADBEEF + 4 * static_cast<uint32_t>(words.size()) + initval;
    if (words.empty()) return start;

    std::array<uint32_t, 3> state{start, start, start};
    const auto turning = [&state](size_t step) -> uint32_t& { return state[step % 3]; };
    for (; words.size() > 3; words = words.subspan(3)) {
        for (size_t i = 0; i < 3; ++i) state[i] += words[i];
        for (size_t step = 0; const int bits : {4, 6, 8, 16, 19, 4}) {
            turning(step) = (turning(step) - turning(step + 2)) ^ std::rotl(turning(step + 2), bits);
            turning(step + 2) += turning(step + 1);
            ++step;
        }
    }
    for (size_t i = 0; i < words.size(); ++i) state[i] += words[i];
    for (size_t step = 2; const int bits : {14, 11, 25, 16, 4, 14, 24}) {
        turning(step) = (turning(step) ^ turning(step + 2)) - std::rotl(turning(step + 2), bits);
        ++step;
    }
    return state[2];
}

uint32_t lm_cfa_em_lookup3_hash(lm_device& device, engine side, std::span<const uint32_t> key) {
    return hashword(key, read(device, side, lkup_lkup3_init_cfg));
}

}

em_key classify::pack_em_key(const cfa_lookup_t& lookup, engine_generation chip) {
    const key_layout layout = em_key_layout(lookup.key_id, chip);
    em_key key{.bits = layout.bits};
    place(key.words, em_key::room, first_byte, first_byte_of(lookup.profile));
    for (size_t i = 0; i < layout.parts.size(); ++i) {
        const key_part& part = layout.parts[i];
        const bool present = has(lookup, part, exact_match);
        place(key.words, em_key::room, part, present ? lookup.key[part.name] : 0);
        key.fields |= static_cast<uint16_t>(present << i);
    }
    return key;
}

uint8_t classify::wildcard_slices(uint8_t key_id) {
    const uint16_t bits = wildcard_key_layout(key_id).bits;
    return static_cast<uint8_t>((bits + wildcard_key::slice_bits - 1) / wildcard_key::slice_bits);
}

wildcard_key classify::build_wildcard_key(lm_device& device, engine side, cfa_lookup_t lookup) {
    const key_layout layout = wildcard_key_layout(lookup.key_id);

    wildcard_key key;
    key.numbered = number_prefixes(device, side, lookup, layout, wildcard);
    const uint32_t total = wildcard_slices(lookup.key_id) * uint32_t{wildcard_key::slice_bits};
    const auto match = [&key, total](const key_part& part, key_value value, key_value mask) {
        place(key.data, total, part, value);
        place(key.mask, total, part, mask);
    };

    const cfa_profile_t& profile = lookup.profile;
    if (!is_p4(device) && lookup.key_id <= 2) {
        match(first_byte, first_byte_of(profile), 0x3F);
    } else {
        match(first_byte, profile.profile_id, 0xFF);
    }
    for (const key_part& part : layout.parts) {
        if (has(lookup, part, wildcard)) match(part, lookup.key[part.name], ~key_value{0});
    }
    return key;
}

ternary wildcard_key::slice(uint32_t number) const {
    ternary entry;
    for (uint16_t bit = 0; bit < slice_bits; bit += 16) {
        const formats::field from{static_cast<uint16_t>(number * slice_bits + bit), 16};
        formats::set(entry.data, {bit, 16}, formats::get(data, from));
        formats::set(entry.mask, {bit, 16}, formats::get(mask, from));
    }
    return entry;
}

std::optional<em_key> lm_cfa_build_em_key(lm_device& device, engine side, cfa_lookup_t lookup, uint32_t index) {
    const engine_generation chip = generation_of(device);
    const uint32_t numbered = number_prefixes(device, side, lookup, em_key_layout(lookup.key_id, chip), exact_match);
    if (is_p4(device)) lookup.profile.ip_info = 0;

    const em_key key = pack_em_key(lookup, chip);
    if (use_em_key(device, side, lookup, key.fields, numbered, index) != 0 || key.bits == 0) return {};
    return key;
}

uint32_t classify::hash_of(lm_device& device, engine side, const em_key& key, hash_kind kind) {
    std::array<uint32_t, hashed_words> words; // in the key's order
    std::copy_n(key.words.rbegin(), words.size(), words.begin());
    return (kind == crc_hash ? lm_cfa_em_crc_hash : lm_cfa_em_lookup3_hash)(device, side, words);
}
