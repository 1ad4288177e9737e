#include "adapter/lookups/lookups.h"
#include "adapter/lookups/exact_match.h"
#include "adapter/lookups/keys.h"

namespace adapter {

namespace {

using formats::field;

constexpr uint32_t config = 0x400, lookup_defaults = 0x500, prefix_numbers = 0x4000, wildcard_records = 0x8000,
                   profile_remaps = 0x14000, profile_defaults = 0x16000;
constexpr uint32_t exact_wins_ties = 1;

// The settings that a profile gives for its two lookups: the exact match, and the match with wildcards.
struct Profile {
    uint32_t exact_fields, exact_key, wildcard_key;
    uint8_t exact_id, wildcard_id;
    bool exact, wildcard;

    explicit Profile(const std::array<uint32_t, 2>& words) {
        const auto get = [&words](field where) { return static_cast<uint32_t>(formats::get(words, where)); };
        wildcard_key = get({0, 4});
        wildcard_id = static_cast<uint8_t>(get({4, 8}));
        wildcard = get({12, 1});
        exact_fields = get({13, 10});
        exact_key = get({23, 5});
        exact_id = static_cast<uint8_t>(get({28, 8}));
        exact = get({36, 1});
    }
};

// The engine can replace the upper half of an IPv6 address by a number of one byte. The fact PREFIX holds the upper
// half. This function looks for its number, and stores it as the fact NUMBER. If the engine has no number for this
// upper half, the function stores the lowest byte of the half instead, and returns false.
bool take_number(const Engine& engine, Facts& facts, Fact prefix, Fact number) {
    constexpr field valid{64, 1};
    const uint64_t value = facts[prefix];
    const std::array words{static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32), 1u};
    const auto entry = lowest_match(engine.tcams.ipv6_prefix[engine.side], words, valid);
    facts[number] = entry ? engine.read(prefix_numbers + 4 * *entry) & 0xFF : value & 0xFF;
    return entry.has_value();
}

// Returns the number of the frame's profile. The profile's key has more fields than this function fills in, but the
// tool's commands can't set the others.
std::optional<uint32_t> profile_of(const Engine& engine, Facts& facts, uint32_t function) {
    constexpr field to_has_number{7, 1}, from_has_number{8, 1}, of_function{66, 7}, valid{80, 1};
    constexpr field outer_to_has_number{40, 1}, outer_from_has_number{41, 1};
    std::array<uint32_t, 3> key{};
    formats::set(key, of_function, function);
    formats::set(key, valid, 1);
    formats::set(key, to_has_number, take_number(engine, facts, Fact::to_prefix, Fact::to_number));
    formats::set(key, from_has_number, take_number(engine, facts, Fact::from_prefix, Fact::from_number));
    formats::set(key, outer_to_has_number, take_number(engine, facts, outer(Fact::to_prefix), outer(Fact::to_number)));
    formats::set(key, outer_from_has_number,
                 take_number(engine, facts, outer(Fact::from_prefix), outer(Fact::from_number)));
    return lowest_match(engine.tcams.profile[engine.side], key, valid);
}

std::optional<Match> exact_match(const Engine& engine, const Facts& facts, const Profile& profile) {
    const KeyLayout layout = exact_key_layout(profile.exact_key, engine.is_wide());
    if (!profile.exact || layout.bits == 0) return {};

    const ExactKey key{form_key<56>(layout, profile.exact_id, facts, profile.exact_fields), layout.bits};
    const Hashes hashes = hashes_of(engine, key);
    const auto match = find_exact(engine, key, hashes);
    return match ? match : find_in_host(engine, static_cast<uint32_t>(facts[Fact::partition]), key, hashes);
}

// A key with wildcards is stored in slices of 80 bits. The bits above them say how many slices the key has: the codes
// 0, 2 and 3 stand for one, two and four.
using Slice = std::array<uint32_t, 3>;
constexpr field width_code{80, 2};

Slice slice_of(formats::bytes key, uint32_t slices, uint32_t number) {
    const formats::bytes part = key.subspan(10 * (slices - 1 - number), 10);
    const auto word = [part](size_t at) { return static_cast<uint32_t>(formats::big_endian(part.subspan(at, 4))); };
    Slice slice{word(6), word(2), static_cast<uint32_t>(formats::big_endian(part.first(2)))};
    formats::set(slice, width_code, slices == 4 ? 3 : slices == 2 ? 2 : 0);
    return slice;
}

std::optional<Match> wildcard_match(const Engine& engine, const Facts& facts, const Profile& profile) {
    constexpr uint32_t record_valid = 1 << 18;
    const KeyLayout layout = wildcard_key_layout(profile.wildcard_key);
    if (!profile.wildcard || layout.bits == 0) return {};

    const uint32_t slices = layout.bits / 80u;
    const auto key = form_key<40>(layout, profile.wildcard_id, facts);
    const auto& entries = engine.tcams.lookup[engine.side].entries();
    const auto holds = [&](uint32_t index, uint32_t number) {
        const auto entry = entries.find(index + number);
        const Slice wanted = slice_of(key, slices, number);
        return entry != entries.end() && matches(entry->second, wanted) &&
               formats::get(entry->second.data, width_code) == formats::get(wanted, width_code);
    };
    for (const auto& [index, entry] : entries) {
        if (index % slices != 0) continue; // a key of N slices begins at a multiple of N

        uint32_t number = 0;
        while (number < slices && holds(index, number)) ++number;
        const uint32_t record = number == slices ? engine.read(wildcard_records + 4 * index) : 0;
        if (record & record_valid) return Match{record >> 2 & 0xFFFF, record & 3};
    }
    return {};
}

}

uint32_t look_up(const Engine& engine, Facts facts, uint32_t function) {
    const auto partition = static_cast<uint32_t>(facts[Fact::partition]);
    const auto entry = profile_of(engine, facts, function);
    if (!entry) return engine.read(profile_defaults + 4 * partition) & 0xFFFF;

    const Profile profile(engine.read_row<2>(profile_remaps + 8 * *entry));
    const auto exact = exact_match(engine, facts, profile), wildcard = wildcard_match(engine, facts, profile);
    if (!exact && !wildcard) return engine.read(lookup_defaults + 4 * partition) & 0xFFFF;
    if (!exact || !wildcard) return exact ? exact->action : wildcard->action;

    const bool exact_wins = exact->priority != wildcard->priority ? exact->priority > wildcard->priority
                                                                  : engine.read(config) & exact_wins_ties;
    return exact_wins ? exact->action : wildcard->action;
}

}
