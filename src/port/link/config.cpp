#include "port/link/config.h"
#include "chip/chip_id.h"
#include "chip/firmware/manuf.h"
#include "port/phy.h"
#include <algorithm>

namespace {

using namespace port;
using chip::board_word, chip::mode_word, chip::speed_mask, chip::phy_type_and_address;

// The places of settings in the NVRAM, as byte offsets. The first line is for the item that all ports share, the other
// lines are for the item of a single port.
constexpr size_t lane_maps = 188, lane_polarities = 192;
constexpr size_t leds = 148, flow_word = 164, eee = 168, fec = 183, pins = 200, second_phy = 208,
                 second_speed_mask = 228;

void take_core(const lm_device& device, lm_pm_port_config_t& config) {
    config.core_addr = 1;
    if (lm_is_tavik(device)) return chip::trace(device, trace_error, "Error: Loading driver on Tavik.\n");

    config.core_type = lm_is_skarrow(device) ? kavrel_16nm : kavrel;
    config.num_of_lanes = 4;
}

void lm_hw_pm_set_default_tx_taps(lm_pm_port_config_t& config) {
    const lane_taps taps = config.core_type == kavrel_16nm ? lane_taps{9, 68, 15, 0} : lane_taps{20, 60, 32, 12};
    std::fill_n(config.taps.begin(), config.num_of_lanes, taps);
}

void take_board(const chip::manuf_block& shared, lm_pm_port_config_t& config) {
    const uint32_t board = chip::word(shared, board_word), maps = chip::word(shared, lane_maps);
    config.port_mode = shared[mode_word];
    config.phy_selection = chip::word(shared, mode_word) >> 9 & 1;
    config.port_layout = board >> 21 & 0xF;
    config.board_cfg_flags = board & 1 ? ports_swap : 0;
    config.lanes = {maps & 0xFFFF, maps >> 16, static_cast<uint8_t>(shared[lane_polarities] & 0xF),
                    static_cast<uint8_t>(shared[lane_polarities] >> 4)};
}

void take_port(const chip::manuf_block& own, lm_pm_port_config_t& config) {
    constexpr uint8_t pauses[8] = {pause_both, pause_tx, pause_rx, pause_both};
    config.interface_type = own[chip::medium_byte];
    config.external_phy_type = own[phy_type_and_address];
    config.external_phy_address = own[phy_type_and_address + 1];
    config.ext_phy2_type = own[second_phy];
    config.sfp_ctrl_tx_laser = own[pins];
    config.sfp_ctrl_pwr_dis = own[pins + 2];
    config.qsfp_ctrl_lp_mode = own[pins + 6];
    config.qsfp_ctrl_reset = own[pins + 7];
    config.led_mode = own[leds];
    config.led0_speeds = own[leds + 1];
    config.led1_speeds = own[leds + 2];
    config.pause_ctrl = pause_negotiated;
    config.forced_pause = config.auto_pause = pauses[own[flow_word] >> 4 & 7];
    if (own[fec] & 1) config.option_flag |= with_base_r_fec | fec_negotiated;
    if (own[fec] & 2) config.option_flag |= with_rs_fec | fec_negotiated;
}

void negotiate(const chip::manuf_block& own, lm_pm_port_config_t& config) {
    const uint32_t mask = chip::word(own, config.phy_selection ? second_speed_mask : speed_mask);
    config.an_enabled = true;
    config.interface_type = backplane;
    config.autoneg_cap = mask & (can_1g | can_10g | can_25g | can_50g | can_100m);
    if (!(own[eee] & 1)) return;

    config.option_flag |= with_eee;
    if (mask & can_1g) config.autoneg_cap |= can_eee_1g;
    if (mask & can_10g) config.autoneg_cap |= can_eee_10g;
}

// Returns the speed that the user has asked for, or the usual speed if CODE is unknown or means less than 100 Mb/s.
uint32_t forced_speed(uint8_t code) { return mbps_of(code) >= 100 ? mbps_of(code) : usual_speed; }

// A port in MAC loopback has no partner to negotiate with, so it runs at the speed of its port mode.
void loop_at_full_speed(lm_pm_port_config_t& config) {
    config.an_enabled = false;
    config.speed = traits_of(config).speed;
}

// Returns the order of the lanes or ports: for each place, four bits with the number of the lane or port that is there.
uint32_t order_of(uint8_t port_layout) {
    constexpr uint32_t orders[] = {0x3210, 0x3201, 0x3210, 0x2301, 0x1032, 0x0123};
    return orders[port_layout < std::size(orders) ? port_layout : 0];
}

// Puts the four lowest fields of VALUE, which have WIDTH bits each, into a new order. The bits above them don't change.
uint32_t rearranged(uint32_t value, uint32_t width, uint32_t order) {
    uint32_t result = value >> 4 * width << 4 * width;
    for (uint32_t place = 0; place < 4; ++place)
        result |= (value >> width * (order >> 4 * place & 3) & ((1u << width) - 1)) << width * place;
    return result;
}

lane_wiring rearranged(const lane_wiring& lanes, uint32_t order) {
    return {rearranged(lanes.swap_rx, 4, order), rearranged(lanes.swap_tx, 4, order),
            static_cast<uint8_t>(rearranged(lanes.polarity_rx, 1, order)),
            static_cast<uint8_t>(rearranged(lanes.polarity_tx, 1, order))};
}

uint8_t lm_hw_pm_mode_lanes(uint8_t mode) { return traits_of(mode).port_class; }

bool lm_hw_pm_port_order_swapped(const lm_pm_port_config_t& config) {
    return lm_hw_pm_mode_lanes(config.port_mode) < lm_hw_pm_mode_lanes(config.board_port_mode);
}

}

lm_pm_port_config_t lm_fill_pm_port_config(const lm_device& device) {
    const chip::settings& wanted = device.settings;
    lm_pm_port_config_t config = {.mtu = static_cast<uint16_t>(wanted.mtu[0]), .port_idx = device.port_num};
    config.mac_addr = device.mac_addr;
    take_core(device, config);
    lm_hw_pm_set_default_tx_taps(config);
    take_board(device.shared_cfg, config);
    take_port(device.port_cfg, config);
    config.pm_port_num = config.port_mode != mode_2x50g ? config.port_idx : config.port_idx == 1 ? 2 : 0;

    if (wanted.req_line_speed == chip::speed_autoneg) {
        negotiate(device.port_cfg, config);
    } else {
        config.speed = forced_speed(wanted.req_line_speed);
    }

    if (wanted.req_medium == chip::phy_loopback) config.lpbk = loop_internal_phy;
    if (wanted.req_medium == chip::xmac_loopback || wanted.req_medium == chip::mac_loopback) config.lpbk = loop_mac;
    const bool direct = config.external_phy_type == phy_direct || (config.phy_selection && config.ext_phy2_type == 1);
    if (config.lpbk == loop_mac && direct) loop_at_full_speed(config);
    return config;
}

uint8_t lm_hw_pm_get_phy_type(const lm_pm_port_config_t& config) {
    constexpr uint8_t second_phys[] = {0, 0, phy_qp456, phy_qp488e, phy_qp494, 0, phy_qx757, phy_qg194};
    if (!config.phy_selection) return config.external_phy_type;
    return config.ext_phy2_type < std::size(second_phys) ? second_phys[config.ext_phy2_type] : 0;
}

lane_wiring lm_hw_pm_get_lane_map(const lm_pm_port_config_t& config) {
    constexpr uint32_t halves_swapped = 0x1032;
    const lane_wiring lanes = config.phy_selection ? rearranged(config.lanes, halves_swapped) : config.lanes;
    return config.board_cfg_flags & ports_swap ? rearranged(lanes, order_of(config.port_layout)) : lanes;
}

uint32_t lm_hw_pm_get_swap_word(const lm_pm_port_config_t& config) {
    constexpr uint32_t middle_swapped = 0x3120;
    const uint32_t word = order_of(config.port_layout);
    return lm_hw_pm_port_order_swapped(config) ? rearranged(word, 4, middle_swapped) : word;
}
