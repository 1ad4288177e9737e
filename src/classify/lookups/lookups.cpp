#include "classify/lookups/lookups.h"
#include "classify/lookups/keys.h"
#include "classify/lookups/profiles.h"
#include "classify/state.h"
#include <bit>

using namespace classify;

namespace {

constexpr uint32_t em_rows = 16384, sp_entries = 512;
constexpr uint16_t slot_in_use = 0x4000;
constexpr uint32_t sp_record_valid = 0x10000;
constexpr uint32_t row_bits = 128;

// clang-format off
//                                         select     mask       data       words mask layout and writes
constexpr tcam_registers older_lookup_tcam{0x100040C, 0x1000410, 0x1000420, 3, 3, downwards, upwards};
constexpr tcam_registers p4_lookup_tcam   {0x1016204, 0x1016240, 0x1016280, 3, 3, upwards,   upwards}; // slot 0 of 4
constexpr tcam_registers sp_tcam          {0x1000484, 0x1000488, 0x10004A0, 3, 3, downwards, upwards};
constexpr tcam_registers p45_sp_tcam      {0x1000484, 0x10004C4, 0x10004E0, 3, 3, downwards, upwards};
// clang-format on

// The bits above the 80 bits of a wildcard slice tell how many slices make up the entry.
constexpr formats::field older_two_slices{80, 1};
constexpr uint32_t p4_two_slices = 0x20000, p4_four_slices = 0x30000; // in the entry's third word

uint8_t rows_for(uint16_t key_bits) {
    constexpr uint32_t in_first_row = 101;
    return static_cast<uint8_t>(1 + (key_bits + row_bits - in_first_row - 1) / row_bits);
}

void write_em_rows(lm_device& device, engine side, uint32_t index, const em_key& key, uint32_t action,
                   uint8_t priority) {
    // The key is spread over the four rows of the record. KEY_LOW is the position of its lowest bit, counted from the
    // lowest bit of the last row.
    constexpr uint16_t key_low = 3 * row_bits + em_record::priority.low - em_key::room;
    std::array<uint32_t, 16> rows{};
    for (size_t i = 0; i < key.words.size(); ++i)
        formats::set(rows, {static_cast<uint16_t>(key_low + 32 * i), 32}, key.words[i]);

    const auto row = [&rows](uint32_t number) { return std::span(rows).subspan(12 - 4 * number, 4); };
    formats::set(row(0), em_record::valid, 1);
    formats::set(row(0), em_record::action, action);
    formats::set(row(0), em_record::priority, priority);
    for (uint32_t i = 0; i < rows_for(key.bits); ++i)
        write(device, side, lkup_em_record_mem + 16 * (index + i), row(i));
}

// A bucket of the exact-match table holds four pointers to records. Each key has two buckets: the CRC selects one in
// the lower half of the table, and the lookup3 hash selects one in the upper half.
struct bucket {
    uint32_t address;
    std::array<uint16_t, 4> slots{};
};

bucket read_bucket(lm_device& device, engine side, const em_key& key, hash_kind kind) {
    const uint32_t half = device.driver_flag & chip::real_silicon ? 2048 : 512, hash = hash_of(device, side, key, kind);
    if (side == rx) state_of(device).rx_hashes[kind] = hash & kept_hash_bits;

    const uint32_t address = lkup_em_rec_pointer_mem + 8 * (kind * half + hash % half);
    std::array<uint32_t, 2> words;
    read(device, side, address, words);
    return {address, std::bit_cast<std::array<uint16_t, 4>>(words)};
}

void write_bucket(lm_device& device, engine side, const bucket& changed) {
    write(device, side, changed.address, std::bit_cast<std::array<uint32_t, 2>>(changed.slots));
}

bool take_free_slot(lm_device& device, engine side, const em_key& key, uint16_t pointer) {
    for (const hash_kind kind : {crc_hash, lookup3_hash}) {
        bucket found = read_bucket(device, side, key, kind);
        const auto slot = std::ranges::find_if(found.slots, [](uint16_t one) { return !(one & slot_in_use); });
        if (slot == found.slots.end()) continue;

        *slot = pointer;
        write_bucket(device, side, found);
        return true;
    }
    return false;
}

// Writes the pointer to the last slot of both buckets of a key. If a bucket is full, its first pointer is lost.
void take_last_slots(lm_device& device, engine side, const em_key& key, uint16_t pointer) {
    for (const hash_kind kind : {crc_hash, lookup3_hash}) {
        bucket found = read_bucket(device, side, key, kind);
        if (found.slots.back() & slot_in_use) std::shift_left(found.slots.begin(), found.slots.end(), 1);
        found.slots.back() = pointer;
        write_bucket(device, side, found);
    }
}

// Returns the number of usable wildcard entries. Some chips have larger TCAMs, but only 1,024 entries have a record
// that says what happens to matching packets. The addresses after these records belong to other registers.
uint32_t wildcard_entries(uint8_t chip_cfg_id) { return std::min(chip::cfa_sizes_of(chip_cfg_id).wildcards, 1024u); }

void lm_cfa_wr_lkup_tcam(lm_device& device, engine side, uint32_t index, ternary slice, uint8_t slices) {
    if (!is_p4(device)) {
        if (slices == 2) slice.match(older_two_slices, 1);
        return write_entry(device, side, older_lookup_tcam, index, slice);
    }

    if (slices > 1) {
        const uint32_t width_bits = slices == 2 ? p4_two_slices : p4_four_slices;
        slice.data[2] |= width_bits;
        slice.mask[2] |= width_bits;
    }
    tcam_registers slot = p4_lookup_tcam;
    slot.mask += 16 * (index % slices);
    slot.data += 16 * (index % slices);
    write_entry(device, side, slot, index, slice);
}

enum sp_key_type : uint8_t { by_ipv4, by_ipv6, by_mac };

ternary sp_key(lm_device& device, engine side, const cfa_lookup_t& lookup) {
    using enum key_field;
    constexpr uint32_t has_prefix_number = 0x4;
    const sp_layout& layout = sp_layouts[static_cast<size_t>(generation_of(device))];
    const auto prefix = static_cast<uint64_t>(lookup.key[l3_ip6src] >> 64);
    ternary key;
    const auto match = [&](key_field name, formats::field where, key_value value) {
        if (lookup.present & presence_of(name, source_property)) key.match(where, static_cast<uint64_t>(value));
    };

    key.match(layout.valid, 1);
    if (lookup.key_id == by_mac) {
        match(l2_src, layout.mac, lookup.key[l2_src]);
        return key;
    }
    match(lcos, layout.interface, lookup.key[lcos]);
    match(svif, layout.svif, lookup.key[svif]);
    match(l3_hdr_type, layout.l3_hdr_type, lookup.key[l3_hdr_type]);
    if (lookup.key_id == by_ipv4) {
        match(l3_src, layout.ipv4, lookup.key[l3_src]);
        return key;
    }
    match(l3_src, layout.prefix, prefix); // IPv4 and IPv6 addresses have the same presence bit
    if (lookup.present & has_prefix_number)
        key.match(layout.prefix_number, lm_cfa_add_ipv6sn_record(device, side, prefix));
    return key;
}

}

int lm_cfa_add_em_record(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t action, uint32_t index,
                         uint32_t* taken) {
    auto& bitmap = tables_of(device, side).em_records;
    const uint8_t rows = rows_for(em_key_layout(lookup.key_id, generation_of(device)).bits);
    const auto entry = take_index(device, {bitmap, em_rows, "lm_cfa_add_em_record", rows}, index);
    if (!entry) return 1;

    const auto refuse = [&] {
        if (index == any_index) lm_cfa_free_idx(bitmap, *entry, rows);
        return 1;
    };
    const auto key = lm_cfa_build_em_key(device, side, lookup, index);
    if (!key) return refuse();

    write_em_rows(device, side, *entry, *key, lm_cfa_act_rec_base(device, side, action), lookup.priority());
    const auto pointer = static_cast<uint16_t>(*entry | slot_in_use);
    if (index != any_index) {
        take_last_slots(device, side, *key, pointer);
    } else if (!take_free_slot(device, side, *key, pointer)) {
        return refuse();
    }
    flush(device);
    if (taken) *taken = *entry;
    return 0;
}

int lm_cfa_add_tcam_record(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t action, bool beside_em,
                           uint32_t index, uint32_t* taken) {
    const uint8_t slices = wildcard_slices(lookup.key_id);
    if (slices == 0) return 1;
    if (index != any_index && index % slices != 0) {
        chip::trace(device, trace_error,
                    "Refused: a key of %d slices can't begin at entry %d, only at a multiple of %d\n", slices, index,
                    slices);
        return 1;
    }

    const auto bitmap = std::span(tables_of(device, side).wildcards).first(side == tx ? 8 : 16);
    const auto entry =
        take_index(device, {bitmap, wildcard_entries(device.chip_cfg_id), nullptr, slices, slices - 1u}, index);
    if (!entry) return 1;

    const wildcard_key key = build_wildcard_key(device, side, lookup);
    if (use_wildcard_key(device, side, lookup, key.numbered, beside_em, index) != 0) {
        if (index == any_index) lm_cfa_free_idx(bitmap, *entry, slices);
        return 1;
    }
    for (uint32_t i = slices; i-- > 0;) lm_cfa_wr_lkup_tcam(device, side, *entry + i, key.slice(i), slices);
    std::array<uint32_t, 1> record{};
    formats::set(record, wildcard_record::priority, lookup.priority());
    formats::set(record, wildcard_record::action, lm_cfa_act_rec_base(device, side, action));
    formats::set(record, wildcard_record::valid, 1);
    write(device, side, lkup_tcam_record_mem + 4 * *entry, record);
    flush(device);
    if (taken) *taken = *entry;
    return 0;
}

int lm_cfa_add_sp_tcam_record(lm_device& device, engine side, const cfa_lookup_t& lookup, uint16_t value,
                              uint32_t index, uint32_t* taken) {
    if (lookup.key_id > by_mac) return 1;
    const auto entry =
        take_index(device, {tables_of(device, side).source_properties, sp_entries, "lm_cfa_add_sp_tcam_record"}, index);
    if (!entry) return 1;

    const bool p45 = generation_of(device) == engine_generation::p45;
    const uint32_t result = side == tx ? lm_cfa_act_rec_base(device, tx, value) : p45 ? value : value & 0xFFu;
    write_entry(device, side, p45 ? p45_sp_tcam : sp_tcam, *entry, sp_key(device, side, lookup));
    write(device, side, (p45 ? lkupp4p5_sp_tcam_record_mem : lkup_sp_tcam_record_mem) + 4 * *entry,
          result | sp_record_valid);
    flush(device);
    if (taken) *taken = *entry;
    return 0;
}
