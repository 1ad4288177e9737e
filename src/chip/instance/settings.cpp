#include "chip/instance/settings.h"
#include "chip/chip_id.h"
#include "chip/instance/rings.h"
#include "formats/maker.h"
#include <algorithm>
#include <numeric>

namespace {

constexpr uint32_t largest_mtu = 9728;

// Calls RULE for each setting that has a range, with the setting, its default, its lowest and its highest value.
void for_each_param(chip::settings& settings, auto rule) {
    rule(settings.mtu[0], largest_mtu, 1500, largest_mtu);
    rule(settings.rx_padding, 0u, 0, 9000);
    rule(settings.rx_desc_cnt[0], uint16_t{300}, 0, chip::most_rx_descriptors);
    rule(settings.func_per_port, uint8_t{1}, 0, 15);
}

void share_port(lm_device& device) {
    constexpr uint8_t status_blocks = 16, firmware_clients = 28; // of one port
    chip::settings& settings = device.settings;
    if (device.is_vf) {
        settings.sb_cnt = status_blocks;
        return;
    }
    settings.sb_cnt = status_blocks / settings.func_per_port;
    settings.fw_client_cnt = firmware_clients / settings.func_per_port;
}

void lm_init_params(lm_device& device, uint32_t clients) {
    constexpr uint32_t automatic_flow_control = 0x80000000;
    chip::settings& settings = device.settings;
    for_each_param(settings, [](auto& field, auto standard, uint32_t, uint32_t) { field = standard; });
    share_port(device);

    for (auto* slots : {&settings.tx_ring_client, &settings.rx_ring_client, &settings.agg_ring_client})
        std::iota(slots->begin(), slots->begin() + clients, uint16_t{0});
    settings.tx_ring_cnt = settings.rx_ring_cnt = settings.agg_ring_cnt = 1;
    settings.cag_ring_cnt.fill(1);
    settings.agg_ring_base = clients;
    settings.bd_pte_depth = {};
    settings.req_flow_ctrl = automatic_flow_control;
}

void mm_get_user_config(chip::settings& settings, uint32_t clients) {
    std::fill_n(settings.tx_desc_cnt.begin(), clients, 500);
    std::fill_n(settings.rx_desc_cnt.begin(), clients, 700);
    std::fill_n(settings.mtu.begin(), clients, largest_mtu);
    std::fill_n(settings.rx_buf_len.begin(), clients, chip::default_buffer_length);
    settings.rx_post_threshold = 20;
    settings.rx_post_stop = false;
    settings.hds_offset = 0;
    settings.agg_len = chip::default_aggregation_length;
    settings.vlan_ctrl = {0, 1};
    settings.ofld_cap = 0x0018014F;
}

void choose_medium(lm_device& device) {
    const uint32_t id = device.chip_id >> 16;
    if (maker::has(id, maker::fiber)) device.settings.req_medium = chip::medium_fiber;
    if (maker::has(id, maker::copper)) device.settings.req_medium = chip::medium_utp;
}

}

void chip::default_settings(lm_device& device) {
    const uint32_t clients = sizes_of(device.chip_cfg_id).clients;
    lm_init_params(device, clients);
    if (!device.is_vf) choose_medium(device);
    mm_get_user_config(device.settings, clients);
}

void chip::validate_params(lm_device& device) {
    for_each_param(device.settings, [](auto& field, auto standard, uint32_t least, uint32_t most) {
        if (field < least || field > most) field = standard;
    });

    const bool multicast = (device.mac_addr[0] & 1) != 0;
    if (!multicast && device.mac_addr != mac_address{}) return;
    trace(device, trace_warning, "invalid MAC number.\n");
    device.mac_addr = device.perm_mac;
}
