#include "classify/lookups/profiles.h"
#include "classify/state.h"

using namespace classify;

namespace {

constexpr uint32_t lookup_entries = 4096;

// clang-format off
//                                        select     mask       data       words mask layout and writes
constexpr tcam_registers profile_tcam    {0x1016090, 0x10160A0, 0x10160B0, 3, 4, upwards,   downwards};
constexpr tcam_registers ipv6_prefix_tcam{0x1000110, 0x1000114, 0x1000120, 3, 3, downwards, upwards};
// clang-format on

// A field of the profile TCAM's key. If the field has one bit, this bit is the given value. But if ALWAYS_SET is true,
// the bit is 1 whenever the field is present.
struct profile_field {
    uint8_t presence;
    formats::field bits;
    bool always_set = false;
};

// clang-format off
constexpr profile_field profile_fields[] = {
    // The inner headers.
    {0, {0, 1}}, {2, {1, 4}}, {1, {6, 1}}, {4, {7, 1}, true}, {3, {8, 1}, true}, {5, {9, 1}}, {6, {10, 4}}, {7, {15, 1}},
    {10, {18, 2}}, {9, {20, 2}}, {8, {23, 1}, true},
    // The tunnel's headers.
    {11, {24, 3}}, {12, {32, 1}}, {15, {33, 1}, true}, {16, {34, 4}}, {17, {39, 1}, true}, {19, {40, 1}, true},
    {18, {41, 1}, true}, {20, {42, 1}}, {21, {43, 4}}, {22, {48, 1}, true}, {25, {51, 2}}, {23, {53, 2}}, {24, {55, 1}, true},
    // The profile function and the packet's type.
    {26, {66, 7}}, {27, {76, 4}},
};
// clang-format on
constexpr formats::field profile_valid{80, 1};

// If the prefix of an IPv6 address is replaced by its short number, a bit in the member PRESENT of the profile's key
// says so. Each row has an address and the number of its bit.
constexpr std::pair<key_field, uint8_t> numbered_addresses[] = {
    {key_field::l3_ip6src, 3}, {key_field::l3_ip6dst, 4}, {key_field::tl3_ip6src, 18}, {key_field::tl3_ip6dst, 19}};

// Returns the number of profile entries from which a key's profile function chooses one. Usually these are all entries
// of the table. Three chips are an exception: they use only as many entries as their FPGA or emulator has.
uint32_t fixed_profile_entries(uint8_t id) {
    const bool keeps_to_few = id == chip_cfg::skarrow2_full || id == chip_cfg::tavik2_full || id == chip_cfg::tavik2;
    return keeps_to_few ? 16 : chip::cfa_sizes_of(id).profiles;
}

// Writes the key type of a profile, for chips before p4. These have four entries for each profile, one for each value
// of the key's first two bits.
void configure_key(lm_device& device, engine side, uint32_t table, uint8_t profile, uint32_t value) {
    for (uint32_t ip_info = 0; ip_info < 4; ++ip_info) write(device, side, table + 4 * (ip_info << 6 | profile), value);
}

using remap_change = std::initializer_list<std::pair<formats::field, uint32_t>>;

int set_up_profile(lm_device& device, engine side, const cfa_profile_t& profile, uint32_t numbered, uint32_t index,
                   remap_change changes) {
    cfa_profile_key_t key{1u << cfa_profile_key_t::function};
    key.values[cfa_profile_key_t::function] = profile.function;
    for (const auto& [address, presence] : numbered_addresses) {
        if (numbered & presence_of(address, exact_match)) key.present |= 1u << presence;
    }
    uint32_t entry = 0;
    if (lm_cfa_add_prof_tcam_record(device, side, key, index, entry) != 0) return 1;

    const uint32_t address = prof_profile_tcam_remap_mem + 8 * entry;
    std::array<uint32_t, 2> words{};
    if (index != any_index) read(device, side, address, words);
    for (const auto& [where, value] : changes) formats::set(words, where, value);
    write(device, side, address, words);
    return 0;
}

}

ternary lm_cfa_pack_prof_tcam_key(const cfa_profile_key_t& key) {
    ternary entry;
    for (const profile_field& field : profile_fields) {
        const uint8_t value = key.values[field.presence];
        if (key.present >> field.presence & 1)
            entry.match(field.bits, field.bits.width > 1 ? value : value || field.always_set);
    }
    entry.match(profile_valid, 1);
    return entry;
}

int lm_cfa_add_prof_tcam_record(lm_device& device, engine side, const cfa_profile_key_t& key, uint32_t index,
                                uint32_t& taken) {
    if (!is_p4(device)) return 0;

    if (index == any_index) {
        const int32_t found = lm_cfa_alloc_idx(tables_of(device, side).profiles);
        if (found < 0) return 1;
        taken = static_cast<uint32_t>(found);
    } else {
        const uint32_t entries = fixed_profile_entries(device.chip_cfg_id);
        if (entries == 0) return 1;
        taken = (key.values[cfa_profile_key_t::function] & 0x7Fu) % entries;
    }
    write_entry(device, side, profile_tcam, taken, lm_cfa_pack_prof_tcam_key(key));
    flush(device);
    return 0;
}

int lm_cfa_cfg_prof_lookup(lm_device& device, engine side, uint32_t index, std::optional<uint8_t> em_profile,
                           std::optional<uint8_t> tcam_profile) {
    if (is_p4(device) || index >= lookup_entries) return 1;

    constexpr uint32_t on = 0x40; // the bit above the profile's id; the id is kept while the lookup is off
    const auto changed = [](std::optional<uint8_t> profile) { return profile ? on | 0x3F : on; };
    const auto value = [](std::optional<uint8_t> profile) { return profile ? on | (*profile & 0x3Fu) : 0; };
    change(device, side, prof_lookup_mem_a0 + 4 * index, changed(em_profile) << 7 | changed(tcam_profile),
           value(em_profile) << 7 | value(tcam_profile));
    return 0;
}

uint8_t lm_cfa_add_ipv6sn_record(lm_device& device, engine side, uint64_t prefix) {
    auto& known = tables_of(device, side).ipv6_prefixes;
    const auto found = std::ranges::find(known, prefix);
    if (found != known.end()) return static_cast<uint8_t>(found - known.begin());

    if (known.size() >= chip::cfa_sizes_of(device.chip_cfg_id).ipv6_prefixes) known.clear();
    const auto number = static_cast<uint8_t>(known.size());
    known.push_back(prefix);

    ternary entry;
    entry.match({0, 64}, prefix);
    entry.match({64, 1}, 1);
    write_entry(device, side, ipv6_prefix_tcam, number, entry);
    return number;
}

int classify::use_em_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint16_t fields, uint32_t numbered,
                         uint32_t index) {
    using namespace profile_remap;
    const uint8_t id = lookup.profile.profile_id;
    if (is_p4(device))
        return set_up_profile(
            device, side, lookup.profile, numbered, index,
            {{em_profile, id}, {em_key, lookup.key_id}, {em_mask, fields}, {em_on, 1}, {wildcard_on, 0}});

    configure_key(device, side, prof_em_key_cfg_mem_a0, id, uint32_t{lookup.key_id} << 10 | fields);
    return 0;
}

// If BESIDE_EM is true, the profile also has an exact-match key. That key may be meant for other frames, so the profile
// then accepts all frames.
int classify::use_wildcard_key(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t numbered,
                               bool beside_em, uint32_t index) {
    using namespace profile_remap;
    const uint8_t id = lookup.profile.profile_id;
    if (is_p4(device))
        return set_up_profile(device, side, lookup.profile, beside_em ? 0 : numbered, index,
                              {{wildcard_profile, id},
                               {wildcard_key, lookup.key_id},
                               {wildcard_on, 1},
                               {beside_em ? formats::field{} : em_on, 0}});

    configure_key(device, side, prof_tcam_key_cfg_mem_a0, id, lookup.key_id);
    return 0;
}
