#include "driver/config.h"
#include "chip/firmware/manuf.h"
#include "device/adapter.h"
#include "driver/direct/blocks.h"
#include "formats/text.h"
#include <algorithm>
#include <bit>
#include <numeric>

namespace {

using namespace chip;
using formats::same_letters;

constexpr uint32_t least_bds = 32, most_bds = 16384, smallest_page = 512, largest_page = 8192, most_descriptors = 1000;

// Returns the index of WORD in the list NAMES, or -1 if the list doesn't contain it.
int place_in(std::span<const char* const> names, std::string_view word) {
    const auto found = std::ranges::find_if(names, [&](const char* name) { return same_letters(word, name); });
    return found == names.end() ? -1 : static_cast<int>(found - names.begin());
}

bool is_past_setup(const lm_device& device) { return device.state > drv_state::setup; }

int refuse(const lm_device& device, const char* reason, host::trace_point at = trace_error) {
    trace(device, at, "%s\n", reason);
    return -1;
}

// Sets the number of transmit or receive rings. Ring 0 then uses completion ring 0, ring 1 uses completion ring 1, and
// so on.
int set_rings(lm_device& device, uint32_t& rings, completion_kind kind, per_ring<uint16_t>& slots, uint32_t count) {
    if (is_past_setup(device))
        return count == rings ? 0 : refuse(device, "Driver is allready initialized, can not change rings.");

    rings = device.settings.cag_ring_cnt[kind] = count;
    std::iota(slots.begin(), slots.begin() + count, uint16_t{0});
    return 0;
}

// Returns the setting that switches on one way to spread frames over the receive rings: "rss", "cos" or "lb". Returns
// null if KIND is none of these.
bool* steering_switch(settings& s, std::string_view kind) {
    if (same_letters(kind, "rss")) return &s.rss.on;
    if (same_letters(kind, "cos")) return &s.cos.on;
    return same_letters(kind, "lb") ? &s.lb.on : nullptr;
}

bool fit(std::span<const uint32_t> rings, uint32_t ring_count, uint32_t slot, uint32_t slot_count) {
    return std::ranges::all_of(rings, [&](uint32_t ring) { return ring < ring_count && slot < slot_count; });
}

std::string rings_of_slot(const per_ring<uint16_t>& slots, uint32_t ring_count, uint32_t slot) {
    std::string text = "{ ";
    for (uint32_t ring = 0; ring < ring_count; ++ring) {
        if (slots[ring] == slot) text += std::to_string(ring) + " ";
    }
    return text + "}";
}

// Whether the loaded driver of this function, or of one of its virtual functions, uses this VNIC.
bool runs_on_vnic(const pci_dev_info_t& function, uint16_t vnic_id) {
    const lm_device* const own = function.device.get();
    const bool runs = own && (own->state == drv_state::initialized || own->state == drv_state::running);
    return (runs && own->vnic_id == vnic_id) ||
           std::ranges::any_of(function.vf_devices, [&](const auto& vf) { return runs_on_vnic(vf, vnic_id); });
}

bool has_ring(const settings& settings, ring_kind kind, uint32_t ring) {
    return ring < (kind == tx_ring ? settings.tx_ring_cnt : settings.rx_ring_cnt);
}

// Stores the speed that the port is to have. The firmware can only be asked to force a speed from 10G to 50G, so any
// other speed is negotiated.
void request_speed(settings& s, speed_code speed) {
    s.req_line_speed = speed;
    s.forced_speed = speed >= speed_10g && speed <= speed_50g;
}

}

int um_set_lmdev_ring_num(lm_device& device, std::string_view kind, uint32_t count) {
    settings& s = device.settings;
    if (same_letters(kind, "tx")) {
        if (count > most_rings) return refuse(device, "TX RING Over MAX Index");
        return set_rings(device, s.tx_ring_cnt, tx_cmp, s.tx_ring_client, count);
    }

    bool* const steering = steering_switch(s, kind);
    if (!steering && !same_letters(kind, "rx")) return -1;
    if (count > most_rings) return refuse(device, steering ? "RX RSS RING Over MAX Index" : "RX RING Over MAX Index");
    if (set_rings(device, s.rx_ring_cnt, rx_cmp, s.rx_ring_client, count) != 0) return -1;

    if (steering) {
        *steering = true;
    } else {
        s.rss.on = s.cos.on = s.lb.on = false;
    }
    return 0;
}

std::optional<std::vector<uint16_t>> um_get_lmdev_ring_list(const lm_device& device, std::string_view kind) {
    const settings& s = device.settings;
    const rings& r = device.rings;
    const struct {
        const char* kind;
        uint32_t count;
        const std::vector<uint16_t>& ids;
    } lists[] = {{"tx", s.tx_ring_cnt, r.tx_ring_hw_id},
                 {"rx", s.rx_ring_cnt, r.rx_ring_hw_id},
                 {"agg", s.agg_ring_cnt, r.agg_ring_hw_id},
                 {"tx_cmp", s.cag_ring_cnt[tx_cmp], r.cag_ring_hw_id[tx_cmp]},
                 {"rx_cmp", s.cag_ring_cnt[rx_cmp], r.cag_ring_hw_id[rx_cmp]},
                 {"agg_cmp", s.cag_ring_cnt[agg_cmp], r.cag_ring_hw_id[agg_cmp]}};
    for (const auto& list : lists) {
        if (!same_letters(kind, list.kind)) continue;
        std::vector<uint16_t> ids = list.ids;
        ids.resize(list.count, no_ring);
        return ids;
    }
    return {};
}

int um_set_lmdev_ring_grp(lm_device& device, std::span<const uint32_t> tx, std::span<const uint32_t> rx,
                          uint32_t slot) {
    settings& s = device.settings;
    if (!fit(tx, s.tx_ring_cnt, slot, s.cag_ring_cnt[tx_cmp])) return refuse(device, "TX RING Over MAX Index");
    if (!fit(rx, s.rx_ring_cnt, slot, s.cag_ring_cnt[rx_cmp])) return refuse(device, "RX RING Over MAX Index");
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change ring groups.");

    for (const uint32_t ring : tx) s.tx_ring_client[ring] = static_cast<uint16_t>(slot);
    for (const uint32_t ring : rx) s.rx_ring_client[ring] = static_cast<uint16_t>(slot);
    return 0;
}

std::optional<std::string> um_get_lmdev_ring_grp(const lm_device& device, uint32_t slot) {
    const settings& s = device.settings;
    if (slot < most_rings)
        return rings_of_slot(s.tx_ring_client, s.tx_ring_cnt, slot) + " " +
               rings_of_slot(s.rx_ring_client, s.rx_ring_cnt, slot);

    refuse(device, "CMP RING Over MAX Index");
    return {};
}

int um_set_bd_depth(lm_device& device, const std::array<uint8_t, 4>& depths) {
    constexpr const char* kinds[] = {"Tx", "Rx", "Cmp", "Aggr"};
    for (size_t kind = 0; kind < depths.size(); ++kind) {
        if (depths[kind] <= 1) continue;
        trace(device, trace_error, "um_set_bd_depth: Unsupported %s value (%d)\n", kinds[kind], depths[kind]);
        return -1;
    }
    if (is_past_setup(device)) return -1;
    device.settings.bd_pte_depth = depths;
    return 0;
}

// For receive rings, this function and um_set_bd_pagesize check the value, but don't store it.
int um_set_num_bd(lm_device& device, ring_kind kind, uint32_t count) {
    if (count < least_bds || count > most_bds) {
        trace(device, trace_error, "um_set_num_bd: Unsupported num bd value (%d), min 32\n", count);
        return driver::invalid;
    }
    if (is_past_setup(device)) return -1;
    if (kind != rx_ring) device.settings.num_bd[kind] = static_cast<uint16_t>(count);
    return 0;
}

int um_set_bd_pagesize(lm_device& device, ring_kind kind, uint32_t size) {
    if (size < smallest_page || size > largest_page || !std::has_single_bit(size)) {
        trace(device, trace_error, "um_set_bd_pagesize: Unsupported page size value (%d)\n", size);
        return driver::invalid;
    }
    if (device.settings.bd_pte_depth[kind] != 1) return driver::invalid;
    if (is_past_setup(device)) return -1;
    if (kind != rx_ring) device.settings.bd_page_size[kind] = size;
    return 0;
}

driver::bd_info um_get_bd_info(const lm_device& device, ring_kind kind, uint32_t ring) {
    const settings& s = device.settings;
    const rings& r = device.rings;
    const std::vector<lm_bd_chain_t>& chains = *std::array{&r.tx, &r.rx, &r.cmp, &r.agg}[kind];
    if (ring >= chains.size()) return {s.bd_pte_depth[kind], s.num_bd[kind], s.bd_page_size[kind], 0};
    return {s.bd_pte_depth[kind], chains[ring].capacity, chains[ring].page_size, chains[ring].page_cnt};
}

int um_get_num_desc(const lm_device& device, ring_kind kind, uint32_t ring, uint32_t& count) {
    const settings& s = device.settings;
    if (!has_ring(s, kind, ring)) return -1;
    count = (kind == tx_ring ? s.tx_desc_cnt : s.rx_desc_cnt)[ring];
    return 0;
}

int um_set_num_desc(lm_device& device, ring_kind kind, uint32_t ring, uint32_t count) {
    settings& s = device.settings;
    if (count > most_descriptors) {
        trace(device, trace_error, "um_num_desc: Unsupported num desc value (%d)\n", count);
        return -1;
    }
    if (!has_ring(s, kind, ring))
        return refuse(device, kind == tx_ring ? "TX RING Over MAX Index" : "RX RING Over MAX Index");
    if (is_past_setup(device)) return -1;
    (kind == tx_ring ? s.tx_desc_cnt : s.rx_desc_cnt)[ring] = static_cast<uint16_t>(count);
    return 0;
}

int um_set_mtu(lm_device& device, uint32_t mtu, uint8_t client) {
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change mtu.");
    device.settings.mtu[client] = mtu;
    return 0;
}

int um_set_lmdev_rx(lm_device& device, std::string_view name, uint32_t ring, uint32_t value) {
    settings& s = device.settings;
    if (!has_ring(s, rx_ring, ring)) return refuse(device, "RX RING Over MAX Index");

    if (same_letters(name, "len")) {
        s.rx_buf_len[ring] = value;
        return 0;
    }
    if (!same_letters(name, "desc_cnt") || value > most_rx_descriptors) return -1;
    s.rx_desc_cnt[ring] = static_cast<uint16_t>(value);
    return 0;
}

int um_set_lmdev_agg(lm_device& device, std::string_view name, uint32_t value) {
    if (!same_letters(name, "len")) return -1;
    device.settings.agg_len = value;
    return 0;
}

bool driver::vnic_is_anothers(const lm_device& device) {
    if (device.vnic_id == chip::no_vnic) return true;

    const bool has_rings = !device.rings.cmp.empty();
    return !is_past_setup(device) && !has_rings && std::ranges::any_of(br_devices(), [&](const auto* other) {
        return device::shares_adapter(device, *other) && runs_on_vnic(*other, device.vnic_id);
    });
}

void driver::write_placement(lm_device& device) {
    constexpr uint32_t mode_words[] = {0x20, 0x21, 0x3F};
    constexpr uint32_t vnic_mode = 0x14C1000, vnic_offset = 0x14C2000; // the first of a register for each VNIC
    lm_reg_wr(device, vnic_mode + 4u * device.vnic_id, mode_words[static_cast<size_t>(device.settings.placement)]);
    lm_reg_wr(device, vnic_offset + 4u * device.vnic_id, device.settings.hds_offset);
}

int um_set_lmdev_plc(lm_device& device, std::string_view mode, uint32_t offset) {
    constexpr const char* modes[] = {"normal", "jumbo", "hds"};
    const int chosen = place_in(modes, mode);
    if (chosen < 0) return -1;

    settings& s = device.settings;
    s.placement = static_cast<placement>(chosen);
    s.hds_offset = s.placement == placement::hds ? offset : 0;
    if (!driver::vnic_is_anothers(device)) driver::write_placement(device);
    return 0;
}

int um_set_rx_padding(lm_device& device, std::string_view where, bool on) {
    settings& s = device.settings;
    if (same_letters(where, "sop")) {
        s.sop_padding = on;
        s.rx_padding = on ? 2 : 0;
    } else if (same_letters(where, "eop")) {
        s.eop_padding = on;
    } else {
        trace(device, trace_error, "um_set_rx_padding: Unknown mode (%s)\n", std::string(where).c_str());
        return -1;
    }
    return 0;
}

int um_enable_vlan_removal(lm_device& device) {
    if (!device.settings.keep_vlan_tag) return 0;
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change keep_vlan_tag!");
    device.settings.vlan_ctrl[0] = 1;
    device.settings.keep_vlan_tag = false;
    return 0;
}

int um_disable_vlan_removal(lm_device& device) {
    if (device.settings.keep_vlan_tag) return 0;
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change keep_vlan_tag.");
    device.settings.vlan_ctrl[0] = 0;
    device.settings.keep_vlan_tag = true;
    return 0;
}

void um_enable_tpa(lm_device& device, bool gro) {
    constexpr uint32_t all_features = 0x7FDDE, gro_mode = 1;
    device.driver_flag |= tpa_enabled;
    device.settings.tpa_enable = true;
    device.settings.tpa_gro = gro;
    if (driver::vnic_is_anothers(device)) return;
    direct::write(device, direct::tpa_vnic_config[device.vnic_id],
                  direct::tpa_on | all_features | (gro ? gro_mode : 0));
}

void um_disable_tpa(lm_device& device) {
    device.driver_flag &= ~tpa_enabled;
    device.settings.tpa_enable = false;
    if (driver::vnic_is_anothers(device)) return;
    direct::clear_bits(device, direct::tpa_vnic_config[device.vnic_id], direct::tpa_on);
}

int um_set_req_medium(lm_device& device, uint32_t medium_idx) {
    constexpr uint8_t hardware_default = 0, first_phy = 1, second_phy = 2;
    constexpr struct medium {
        uint32_t index;
        uint8_t code, phy = 0;
    } media[] = {{1, emac_loopback},
                 {2, phy_loopback},
                 {3, hardware_default},
                 {4, external_phy_loopback, first_phy},
                 {5, external_loopback, first_phy},
                 {6, xgxs_loopback},
                 {8, xmac_loopback},
                 {9, external_loopback, second_phy},
                 {10, pa_loopback}};
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change req_medium.");

    const medium* const chosen = std::ranges::find(media, medium_idx, &medium::index);
    if (chosen == std::end(media)) {
        trace(device, trace_error, "um_set_req_medium: medium_idx is undefined %d\n", medium_idx);
        return -1;
    }
    device.settings.req_medium = chosen->code;
    if (chosen->code == hardware_default) request_speed(device.settings, speed_hardware_default);
    if (chosen->phy != 0) device.settings.phy_selection = chosen->phy;
    return 0;
}

int um_set_speed(lm_device& device, uint32_t speed_idx) {
    constexpr speed_code speeds[] = {speed_10m, speed_100m, speed_1g,  speed_2500m, speed_10g,    speed_20g,
                                     speed_25g, speed_40g,  speed_50g, speed_100g,  speed_autoneg};
    if (is_past_setup(device)) return refuse(device, "Driver is allready initialized, can not change speed.");
    if (speed_idx >= std::size(speeds)) {
        trace(device, trace_error, "um_set_req_speed: speed_idx is undefined %d\n", speed_idx);
        return -1;
    }
    request_speed(device.settings, speeds[speed_idx]);
    return 0;
}

uint32_t um_get_lmdev_phy_core_cfg(const lm_device& device) { return word(device.shared_cfg, chip::mode_word); }

int um_set_dev_mode(lm_device& device, std::string_view mode) {
    const int chosen = place_in(driver::device_modes, mode);
    if (chosen < 0) {
        trace(device, trace_error, "um_set_lmdev_device_mode: Unknown mode (%s)\n", std::string(mode).c_str());
        return -1;
    }
    device.settings.device_mode = static_cast<device_mode>(chosen);
    return 0;
}

void lm_reset_lmdev_config(lm_device& device) {
    constexpr uint32_t mtu_after_unload = 9600;
    chip::settings& settings = device.settings;
    const uint32_t clients = sizes_of(device.chip_cfg_id).clients;
    std::fill_n(settings.mtu.begin(), clients, mtu_after_unload);
    std::fill_n(settings.rx_buf_len.begin(), clients, default_buffer_length);
    settings.rss.on = settings.lb.on = settings.cos.on = false;
    settings.hds_offset = settings.tx_mbuf = settings.rx_mbuf = 0;
    settings.agg_len = default_aggregation_length;
    settings.placement = placement::normal;
    settings.tpa_gro = false;
    if (device.driver_flag & tpa_enabled) um_disable_tpa(device);
}
