#include "classify/lookups/eem.h"
#include "classify/actions/actions.h"
#include "classify/lookups/lookups.h"
#include "host/memory.h"
#include "host/time.h"

using namespace classify;

namespace {

constexpr uint32_t lkup_parif_to_pf_0 = 0x100043C, lkup_eem_tcam_addr = 0x1006404, lkup_eem_tcam_mask_w0 = 0x1006420,
                   lkup_eem_tcam_mask_w1 = 0x1006440, lkup_eem_tcam_w0 = 0x1006460, lkup_eem_tcam_w1 = 0x1006480,
                   lkup_cfg2 = 0x10162C0, lkup_eem_cfg = 0x1016380, lkup_eem_pending_mem = 0x1031000,
                   pci_pcct = 0x1034000, pci_pcbat = 0x1035000;
constexpr uint32_t eem_on_per_function = 0xC0000000, long_entries = 0x10000000, tcam_invalidate = 0x4000;

constexpr uint32_t largest_size_code = 12, page = 4096;
constexpr uint32_t counters_on = 0x60000, encap_room = 256;
constexpr uint32_t header_bytes = 8, entry_valid = 0xC0000000;

using chip::eem_table;

size_t direction_of(engine side) { return side == tx ? 0 : 1; }

uint32_t bucket_mask(const eem_table& table) {
    return static_cast<uint32_t>(table.keys[0].size() / table.key_size - 1);
}

// Returns the number of records that a table can hold. There is a limit, because the pointers to the records have 32
// bits.
uint32_t slots_of(const eem_table& table) {
    return static_cast<uint32_t>(std::min<size_t>(table.records.size(), UINT32_MAX) / table.record_size);
}

// Tells the engine about one of the four memory areas of an EEM table: that the area is valid, how many pages it has,
// and where it begins.
void write_pci_context(lm_device& device, engine side, uint32_t index, std::span<uint8_t> area) {
    const uint64_t address = host::dma_address(area.data());
    write(device, side, pci_pcct + 16 * index, std::array{1u, static_cast<uint32_t>(area.size() / page), 0u, 0u});
    write(device, side, pci_pcbat + 8 * index,
          std::array{static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32)});
}

int set_up_table(lm_device& device, engine side, uint32_t number, const chip::eem_resource& wanted) {
    const eem_table& table = device.rings.eem[direction_of(side)][number];
    if (wanted.flow_counts > largest_size_code || table.records.empty()) return 1;

    const std::array areas = {table.keys[0], table.keys[1], table.records, table.counters};
    const uint32_t context = pci_function(device) | number * (device.driver_flag & chip::real_silicon ? 16 : 4);
    const uint32_t config = lkup_eem_cfg + 4 * context;
    // Switches the table off before its memory is freed.
    chip::lend(device, [side, config](lm_device& owner) { write(owner, side, config, 0); });
    write(device, side, config, (wanted.short_keys ? 0x2000 : 0x3000) | wanted.flow_counts << 8);
    for (uint32_t i = 0; i < areas.size(); ++i) write_pci_context(device, side, 4 * context + i, areas[i]);
    return 0;
}

// The place in host memory where a flow's record is being built.
struct flow_record {
    std::span<uint8_t> slot;
    uint32_t offset; // the place's offset in the area of records
    action_record action;
    uint32_t size = sizeof action;
};

void add_counters(const lm_device& device, flow_record& record) {
    record.action[0] |= counters_on;
    for (const uint32_t counter : {record.offset, record.offset + 8}) {
        formats::put(record.slot, record.size, 1u << 31 | pci_function(device) << 27 | counter / 8);
        record.size += 4;
    }
}

void add_encap_in_host(lm_device& device, engine side, flow_record& record, const cfa_encap_t* headers) {
    const std::span<uint8_t> room = record.slot.subspan(record.size, encap_room);
    std::vector<uint8_t> image;
    if (headers || side == rx) {
        image = build_encap(device, headers ? *headers : default_encap);
        std::ranges::copy(image, room.begin());
    } else {
        state_of(device, side).eem.encap_at = room; // the send path writes the headers later
    }
    record.size += headers ? static_cast<uint32_t>(image.size()) : encap_room;
}

int add_encap_in_sram(lm_device& device, engine side, flow_record& record, const cfa_encap_t* headers, uint32_t index) {
    const bool in_sram = state_of(device, side).eem.flags & eem_action_in_sram;
    const action_layout& layout =
        in_sram ? action_layout_of(full_format, true, side == tx) : eem_action_layout(side == tx);
    formats::set(record.action, layout[act_field::local_encap], 1);
    if (!headers) return 0;

    uint32_t pointer = 0;
    if (lm_cfa_add_encap_record(device, side, *headers, index, pointer) != 0) return 1;
    formats::set(record.action, layout[act_field::encap_ptr], pointer);
    return 0;
}

// Writes a flow's record, and returns the pointer to it for the table's entry. Returns nothing if the record can't be
// written.
std::optional<uint32_t> store_record(lm_device& device, engine side, flow_record& record, const cfa_encap_t* headers,
                                     uint32_t index) {
    engine_state& own = state_of(device, side);
    if (own.eem.flags & eem_counters) add_counters(device, record);
    if (own.eem.flags & eem_encap_in_host) {
        add_encap_in_host(device, side, record, headers);
    } else if (add_encap_in_sram(device, side, record, headers, index) != 0) {
        return {};
    }

    if (!(own.eem.flags & eem_action_in_sram)) {
        own.eem.action_at = record.slot.first(sizeof record.action);
        formats::put(record.slot, 0, record.action);
        return record.offset;
    }
    const uint32_t place = index == any_index ? any_index : own.eem.index;
    if (lm_cfa_add_ar(device, side, full_format | cfa_native_layout, record.action, place, own.action_address) != 0)
        return {};
    return lm_cfa_act_rec_base(device, side, own.action_address);
}

uint32_t entry_header(uint8_t flags, uint8_t priority, uint32_t key_bits, uint32_t record_bytes) {
    const uint32_t units = (record_bytes + 15) / 16;
    return entry_valid | uint32_t{priority} << 28 | key_bits << 8 | (units - 1) << 3 |
           (flags & uint32_t{eem_counters | eem_action_in_sram}) << 1;
}

// Writes an entry of a hash table. An entry is one large number, whose lowest byte is stored first. Its highest bits
// are the header. Below them are the pointer to the action, and as much of the key as fits.
void lm_cfa_write_eem_entry(const eem_table& table, hash_kind kind, uint32_t hash, const em_key& key, uint32_t action,
                            uint32_t header) {
    const uint32_t size = table.key_size;
    const std::span<uint8_t> entry = table.keys[kind].subspan(size_t{hash & bucket_mask(table)} * size, size);
    std::ranges::copy(formats::bytes_of(key.words).last(size - header_bytes), entry.begin());
    formats::put(entry, size - header_bytes, std::array{action, header});
}

}

int classify::set_up_eem(lm_device& device, engine side) {
    const chip::settings::eem_direction& wanted = device.settings.eem[direction_of(side)];
    if (!is_p4(device) || !wanted.on) return 0;

    // EEM staging points into the tables, so it is reset together with them.
    chip::on_release(device, [&device, side] { state_of(device, side).eem = {}; });
    for (uint32_t number = 0; number < wanted.resources.size(); ++number) {
        if (set_up_table(device, side, number, wanted.resources[number]) != 0) return 1;
    }
    // The engine starts to use the tables only after all of them are set up.
    const chip::eem_resource& first = wanted.resources[0];
    write(device, side, lkup_parif_to_pf_0, std::array{0x76543210u, 0xFEDCBA98u});
    change(device, side, lkup_cfg2, 0xFFFF0000,
           eem_on_per_function | first.flow_counts << 24 | (first.short_keys ? 0 : long_entries));
    return 0;
}

std::optional<uint8_t> lm_cfa_check_eem_cache(lm_device& device, engine side, uint32_t hash, hash_kind kind,
                                              uint32_t mask) {
    const uint8_t id = device.chip_cfg_id;
    if (id != chip_cfg::nimbra_b && id != chip_cfg::skarrow && id != chip_cfg::skarrow_large) return {};

    const formats::field hash_bits = kind == lookup3_hash ? formats::field{16, 28} : formats::field{44, 28};
    for (uint8_t index = 0; index < 16; ++index) {
        std::array<uint32_t, 4> words;
        read(device, side, lkup_eem_pending_mem + 16u * index, words);
        if ((formats::get(words, hash_bits) & mask) != (hash & mask)) continue;

        chip::trace(device, trace_error, "#%s, EEM Hit Cache: Index %d;Hash=%x\n", __func__, index, hash & mask);
        chip::trace(device, trace_error, "#%s, %x,%x,%x,%x\n", __func__, words[0], words[1], words[2], words[3]);
        return index;
    }
    return {};
}

void lm_cfa_wr_eem_tcam(lm_device& device, engine side, uint8_t index, const cfa_eem_tcam_entry_t* entry) {
    std::array<uint32_t, 8> low, high, all_ones;
    all_ones.fill(~0u);
    change(device, side, lkup_eem_tcam_addr, 0xFF, index * 2u);
    read(device, side, lkup_eem_tcam_w0, low);
    read(device, side, lkup_eem_tcam_w1, high);

    // The key is one number (see em_key). The lower half of the entry holds bits 8 to 263 of the key, and the upper
    // half holds bits 235 to 442. So bits 235 to 263 are in both halves.
    if (entry) {
        const auto key_from = [entry](size_t bit) {
            return static_cast<uint32_t>(formats::get(entry->key.words, {static_cast<uint16_t>(bit), 32}));
        };
        for (size_t i = 0; i < 8; ++i) low[i] = key_from(8 + 32 * i);
        for (size_t i = 0; i < 6; ++i) high[i] = key_from(235 + 32 * i);
        high[6] = (key_from(427) & 0xFFFF) | uint32_t{entry->action} << 21 | uint32_t{entry->priority} << 30;
        high[7] = entry->priority >> 2;
    }

    const uint32_t select = read(device, side, lkup_eem_tcam_addr);
    write(device, side, lkup_eem_tcam_addr, select | tcam_invalidate);
    write(device, side, lkup_eem_tcam_mask_w1, all_ones);
    write(device, side, lkup_eem_tcam_mask_w0, all_ones);
    write(device, side, lkup_eem_tcam_w1, high);
    write(device, side, lkup_eem_tcam_w0, low);
    os_if_udelay(1000);
    write(device, side, lkup_eem_tcam_addr, select);
}

int lm_cfa_add_eem_record(lm_device& device, engine side, const cfa_lookup_t& lookup, uint32_t index,
                          const cfa_encap_t* headers) {
    engine_state& own = state_of(device, side);
    auto& tables = device.rings.eem[direction_of(side)];
    if (!is_p4(device) || own.eem_idx >= tables.size() || tables[own.eem_idx].records.empty()) return 1;

    eem_table& table = tables[own.eem_idx];
    const uint32_t key_room = 8 * (table.key_size - header_bytes);
    if (em_key_layout(lookup.key_id, generation_of(device)).bits > key_room) return 1;
    const auto slot = take_index(device, {table.taken, slots_of(table)}, index);
    if (!slot) return 1;

    const uint32_t offset = *slot * table.record_size;
    flow_record record{table.records.subspan(offset, table.record_size), offset, own.eem.action};
    const auto key = lm_cfa_build_em_key(device, side, lookup, index);
    const auto action = key ? store_record(device, side, record, headers, index) : std::nullopt;
    if (!action) {
        if (index == any_index) lm_cfa_free_idx(table.taken, *slot);
        return 1;
    }

    // If an index is given, the key is written to only one of the two tables: to that of the CRC if the index is odd,
    // otherwise to that of the lookup3 hash.
    const uint32_t header = entry_header(own.eem.flags, lookup.priority() & 3, key->bits, record.size);
    for (const hash_kind kind : {crc_hash, lookup3_hash}) {
        const uint32_t hash = hash_of(device, side, *key, kind);
        if (index == any_index || kind == (index % 2 ? crc_hash : lookup3_hash)) {
            lm_cfa_write_eem_entry(table, kind, hash, *key, *action, header);
            if (side == rx) state_of(device).rx_hashes[kind] = (hash & kept_hash_bits) | uint32_t{kind} << 27;
        }
        if (index == any_index) continue;

        const cfa_eem_tcam_entry_t entry{*key, static_cast<uint16_t>(*action), lookup.priority()};
        if (const auto hit = lm_cfa_check_eem_cache(device, side, hash, kind, bucket_mask(table)))
            lm_cfa_wr_eem_tcam(device, side, *hit, &entry);
    }
    return 0;
}
