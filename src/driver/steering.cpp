#include "driver/steering.h"
#include "chip/addresses.h"
#include "chip/instance/rings.h"
#include "driver/config.h"
#include "driver/direct/blocks.h"
#include "driver/state.h"
#include "traffic/rings/receive.h"
#include <utility>

namespace {

using vnic_entry = lm_vnic_lookup_req_t;
constexpr uint32_t context_bytes = 64;
using context_image = std::array<uint8_t, context_bytes>;

constexpr uint32_t group_table_a0 = 0x1440000, group_table_p35 = 0x1444000, group_table_p45 = 0x1460000;
constexpr uint32_t tuple_table = 0x1400800, context_table = 0x1404000;
constexpr uint32_t indirection_table = 0x1420000, indirection_place = 0x1446000; // a place for each context
constexpr uint32_t contexts = 256, tuples = 512;
// The contexts' parts of the indirection table begin this many entries apart.
constexpr uint32_t fixed_share = 128, placed_share = 64;

void write_words(lm_device& device, uint32_t address, std::initializer_list<uint32_t> words) {
    for (const uint32_t word : words) lm_reg_wr(device, std::exchange(address, address + 4), word);
}

// On chips without the property p45, the tables have shorter fields. If a ring's id doesn't fit into its field, 0 is
// written. If the longest frame doesn't fit, the largest value that the field can hold is written.
constexpr uint32_t narrow_ids = 1 << 10, narrow_mru = (1 << 14) - 1;
uint64_t narrow(uint32_t id) { return id < narrow_ids ? id : 0; }

// Returns a number in which only bit TO can be set. It is set if bit FROM of the entry's flags is set.
uint32_t flag(const vnic_entry& entry, int from, int to) { return (entry.flags >> from & 1u) << to; }

void lm_set_vnic_lookup_p45(lm_device& device, uint32_t index, const vnic_entry& e, uint32_t default_ring) {
    const uint32_t page = index >> 9;
    lm_reg_wr(device, chip::vnic_page_p45, page << 14);
    lm_reg_wr(device, chip::vnic_page_p45, page);
    write_words(device, chip::vnic_table_p45 + 32 * (index & 0x1FF),
                {default_ring | e.extra, flag(e, 6, 31) | e.cos_context,
                 flag(e, 3, 31) | flag(e, 4, 30) | flag(e, 5, 29) | e.rss_context,
                 flag(e, 2, 31) | uint32_t{e.vf_num} << 8 | e.pf_num, flag(e, 0, 31) | flag(e, 1, 30) | e.mru});
}

// Each context uses a part of the indirection table. Returns whether this chip has registers that say where these parts
// begin. On other chips their places are fixed.
bool places_contexts(const lm_device& device) { return device.driver_flag & (chip::p4 | chip::p35); }

bool receives(const lm_device& device) {
    return device.settings.rx_ring_cnt != 0 && device.settings.cag_ring_cnt[chip::rx_cmp] != 0;
}

uint16_t id_in(const std::vector<uint16_t>& ids, uint32_t index) {
    return index < ids.size() ? ids[index] : chip::no_ring;
}

lm_cring_lookup_req_t group_of(const lm_device& device, uint32_t ring) {
    const uint16_t id = id_in(device.rings.rx_ring_hw_id, ring);
    return {.rx_ring = id,
            .cmp_ring = id_in(device.rings.cag_ring_hw_id[chip::rx_cmp], device.settings.rx_ring_client[ring]),
            .agg_ring = id_in(device.rings.agg_ring_hw_id, traffic::agg_ring_of(device, ring)),
            .second_rx_ring = id};
}

bool has_ids(const lm_cring_lookup_req_t& group) {
    return group.rx_ring != chip::no_ring && group.cmp_ring != chip::no_ring;
}

void update_vnic(lm_device& device, vnic_entry entry) {
    if (driver::vnic_is_anothers(device)) return;

    if (device.is_vf) entry.flags |= vnic_entry::is_vf;
    entry.pf_num = device.pf_num;
    entry.vf_num = device.vf_index;
    entry.mru = static_cast<uint16_t>(device.settings.mtu[0]);
    lm_set_vnic_lookup(device, device.vnic_id, entry);
}

void write_context(lm_device& device, uint32_t context, const context_image& image) {
    for (uint32_t at = 0; at < image.size(); at += 4)
        lm_reg_wr(device, context_table + context_bytes * context + at, formats::get<uint32_t>(image, at));
}

// Spreads received frames over the completion rings. Each completion ring gets a ring group, and the entries of the
// indirection table name these groups in turn: 0, 1, 2 and so on, then 0 again.
void spread(lm_device& device, uint32_t first_entry, uint32_t entries) {
    const uint32_t slots = device.settings.cag_ring_cnt[chip::rx_cmp];
    for (uint32_t i = 0; i < entries; ++i) lm_reg_wr(device, indirection_table + 4 * (first_entry + i), i % slots);
    for (uint32_t slot = 0; slot < slots; ++slot) {
        const lm_cring_lookup_req_t group = group_of(device, slot % device.settings.rx_ring_cnt);
        if (has_ids(group)) lm_set_cring_lookup(device, slot, group);
    }
}

void spread_by_hash(lm_device& device, uint32_t context) {
    if (!places_contexts(device)) return spread(device, fixed_share * context, fixed_share);

    const uint32_t size_code = context & 3;
    lm_reg_wr(device, indirection_place + 4 * context, 4 * context + size_code);
    spread(device, placed_share * context, placed_share << size_code);
}

void spread_by_cos(lm_device& device, uint32_t context) {
    if (!places_contexts(device)) return spread(device, fixed_share * context, fixed_share);

    lm_reg_wr(device, indirection_place + 4 * context, 4 * context);
    spread(device, device.driver_flag & (chip::nimbra_rev1 | chip::skarrow_rev1) ? placed_share * context : context, 8);
}

void spread_over_whole_table(lm_device& device) {
    const bool large = device.chip_cfg_id == chip_cfg::nimbra_a || device.chip_cfg_id == chip_cfg::nimbra_b;
    spread(device, 0, large ? 32768 : 2048);
}

void steer_to_first_ring(lm_device& device) {
    const lm_cring_lookup_req_t group = group_of(device, 0);
    update_vnic(device, {.flags = vnic_entry::by_default_ring, .default_ring = group.cmp_ring});
    if (has_ids(group)) lm_set_cring_lookup(device, group.cmp_ring, group);
}

// Returns the bytes of an RSS context, as the chip stores them. They contain the RSS key in reverse order, shifted by
// four bits.
context_image rss_image(const std::array<uint8_t, 40>& key, uint32_t tuple_index) {
    context_image image = {static_cast<uint8_t>(tuple_index | 0xF0), 0xFF, 0xFF, 0xFF,
                           static_cast<uint8_t>(key[39] << 4 | 0xF)};
    for (size_t k = 0; k < 39; ++k) image[5 + k] = static_cast<uint8_t>(key[38 - k] << 4 | key[39 - k] >> 4);
    image[44] = key[0] >> 4;
    return image;
}

context_image load_balance_image(const std::array<uint8_t, 42>& key) {
    context_image image{};
    for (size_t k = 0; k < 41; ++k) image[k] = static_cast<uint8_t>(key[40 - k] << 2 | key[41 - k] >> 6);
    image[41] = key[0] & 3;
    return image;
}

void select_rss(lm_device& device) {
    const auto& rss = device.settings.rss;
    update_vnic(device, {.flags = vnic_entry::by_rss, .rss_context = static_cast<uint8_t>(rss.context)});
    write_context(device, rss.context, rss_image(rss.key, rss.tuple_index));
    lm_reg_wr(device, tuple_table + 4 * rss.tuple_index, rss.tuple_value);
}

void steer_by_cos(lm_device& device) {
    const auto& cos = device.settings.cos;
    write_context(device, cos.context,
                  {static_cast<uint8_t>(cos.config << 3 | cos.default_cos), static_cast<uint8_t>(cos.config >> 5)});
    update_vnic(device, {.flags = vnic_entry::by_cos, .cos_context = cos.context});
    spread_by_cos(device, cos.context);
}

void select_load_balance(lm_device& device, const std::array<uint8_t, 42>& key, uint8_t context) {
    write_context(device, context, load_balance_image(key));
    update_vnic(device, {.flags = vnic_entry::by_load_balance, .rss_context = context});
}

// Starts load balancing when the driver is loaded. A later change of the key keeps the key's last byte, which is set to
// 0 here.
void start_load_balance(lm_device& device) {
    auto [on, key, context] = device.settings.lb;
    key.back() = 0;
    select_load_balance(device, key, context);
    spread_by_hash(device, context);
}

}

void driver::steer_as_set(lm_device& device) {
    const chip::settings& settings = device.settings;
    if (!receives(device) || !has_ids(group_of(device, 0))) return;

    if (settings.rss.on) {
        select_rss(device);
        spread_over_whole_table(device);
    } else if (settings.cos.on) {
        write_words(device, direct::vlan_qos.address, {0, 1, 2, 3, 4, 5, 6, 7});
        steer_by_cos(device);
    } else if (settings.lb.on) {
        start_load_balance(device);
    } else {
        steer_to_first_ring(device);
    }
}

void lm_set_vnic_lookup(lm_device& device, uint32_t index, const lm_vnic_lookup_req_t& e) {
    const uint32_t ring = e.default_ring < chip::sizes_of(device.chip_cfg_id).completion ? e.default_ring : 0;
    if (device.driver_flag & chip::p45) return lm_set_vnic_lookup_p45(device, index, e, ring);

    const uint32_t flags = flag(e, 0, 31) | flag(e, 1, 30) | flag(e, 2, 29) | flag(e, 3, 11) | flag(e, 4, 10) |
                           flag(e, 5, 9) | flag(e, 6, 0);
    write_words(
        device, chip::vnic_table + 8 * index,
        {static_cast<uint32_t>(narrow(ring)) | std::min<uint32_t>(e.mru | e.extra_mru, narrow_mru) << 10 |
             uint32_t{e.cos_context} << 24 | e.extra << 27,
         flags | e.extra >> 5 | uint32_t{e.rss_context} << 1 | uint32_t{e.pf_num} << 17 | uint32_t{e.vf_num} << 21});
}

void lm_set_cring_lookup(lm_device& device, uint32_t index, const lm_cring_lookup_req_t& group) {
    if (device.driver_flag & chip::p45) {
        const uint32_t marks =
            1u << 31 | uint32_t{group.second_valid} << 30 | uint32_t{group.extra_high} << 16 | group.extra_low;
        return write_words(
            device, group_table_p45 + 32 * index,
            {group.second_rx_ring, group.agg_ring, group.cmp_ring, group.rx_ring, group.valid ? marks : 0, 0, 0, 0});
    }
    const uint64_t entry = narrow(group.second_rx_ring) | narrow(group.agg_ring) << 10 | narrow(group.cmp_ring) << 20 |
                           narrow(group.rx_ring) << 30;
    write_words(device, (places_contexts(device) ? group_table_p35 : group_table_a0) + 8 * index,
                {static_cast<uint32_t>(entry), static_cast<uint32_t>(entry >> 32)});
}

int um_set_lmdev_rss(lm_device& device, const std::array<uint8_t, 40>& key, uint32_t context, uint32_t tuple_index,
                     uint8_t tuple_value) {
    if (!receives(device) || context >= contexts || tuple_index >= tuples) return -1;

    auto& rss = device.settings.rss;
    rss = {rss.on, key, context, tuple_index, tuple_value};
    direct::write(device, {{direct::re.vxlan, direct::usual_vxlan}, {direct::re.nge_type, direct::usual_nge}});
    if (!rss.on) {
        steer_to_first_ring(device);
        return 0;
    }

    select_rss(device);
    if (places_contexts(device)) {
        spread_by_hash(device, context);
    } else {
        spread_over_whole_table(device);
    }
    return 0;
}

int um_set_lmdev_hash_key(lm_device& device, const std::array<uint8_t, 42>& key, uint8_t context) {
    if (!receives(device)) return -1;

    device.settings.lb = {device.settings.lb.on, key, context};
    select_load_balance(device, key, context);
    spread_by_hash(device, context);
    return 0;
}

int um_set_lmdev_cos(lm_device& device, uint8_t config, uint8_t default_cos, uint8_t context) {
    if (!receives(device)) return -1;

    device.settings.cos = {device.settings.cos.on, config, default_cos, context};
    steer_by_cos(device);
    return 0;
}
