#include "port/serdes/operations/pcs.h"
#include <algorithm>

namespace serdes {
namespace {

// Values of the field port_mode: they tell the PCS which pairs of lanes form one port.
constexpr uint32_t upper_pair = 1, lower_pair = 2, both_pairs = 3, four_lanes = 4;

struct field_override {
    uint16_t set_type, clear_type;
    bits field, enable;
};

// clang-format off
// The fields of the PCS that can be overridden, each with the codes that switch its override on and off.
constexpr field_override field_overrides[] = {
    {0x8001, 0xFF0C, pcs(0xC113),         pcs(0xC061, 15)},
    {0x8002, 0xFF0D, pcs(0xC135, 5),      pcs(0xC061, 14)},
    {0x8004, 0xFF0E, pcs(0xC135, 4),      pcs(0xC061, 13)},
    {0x8008, 0xFF0F, pcs(0xC135, 3, 2),   pcs(0xC061, 12)},
    {0x8010, 0xFF10, pcs(0xC135, 1, 0),   pcs(0xC061, 11)},
    {0x8020, 0xFF11, pcs(0x9000, 13, 10), pcs(0xC060, 7)},
    {0xF040, 0xFF12, pcs(0xC100, 13, 0),  pcs(0xC061, 9)},
    {0x8080, 0xFF13, pcs(0xC101, 7, 0),   pcs(0xC061, 8)},
    {0x8100, 0xFF14, pcs(0xC102, 13, 6),  pcs(0xC061, 7)},
    {0x8200, 0xFF15, pcs(0xC102, 5, 0),   pcs(0xC061, 6)},
    {0x8400, 0xFF16, pcs(0xC103, 12, 0),  pcs(0xC061, 5)},
};
// clang-format on

// Returns the port mode that results when PORT is added to MODE. If the port has all four lanes, the port mode is 0.
uint32_t next_port_mode(uint32_t mode, placement port) {
    const uint32_t pairs = std::min(mode, both_pairs);
    switch (port.count) {
    case 1: return pairs & (port.first < 2 ? upper_pair : lower_pair);
    case 2: return pairs | (port.first == 0 ? lower_pair : upper_pair);
    case 4: return 0;
    default: return pairs == both_pairs ? 0 : pairs;
    }
}

void read_to_clear(const lanes& on, uint16_t first, uint16_t last) {
    for (uint16_t address = first; address <= last; ++address) on.get(pcs(address));
}

}

bool is_model_21(const lanes& on) { return on.get(reg::model) == 21; }

void pulse(const lanes& on, bits field) {
    on.set(field, 0);
    on.set(field, 0xFFFF);
}

void speed_start(const phy& port, uint8_t id) {
    constexpr int polls = 10;
    const lanes first = port.first_lane().on;
    port.on.set(reg::speed_id, id);
    first.set(port.core.speed.before_start);
    pulse(first, reg::speed_runs);
    for (int poll = 0; poll < polls; ++poll) {
        first.wait(1);
        if (first.get(reg::speed_done)) return;
    }
    first.fail(PHYHUB_E_TIMEOUT);
}

void speed_restart_if_running(const phy& port) {
    const lanes first = port.first_lane().on;
    if (first.get(reg::speed_runs)) pulse(first, reg::speed_runs);
}

void speed_override_set(const phy& port, override_set set, bool enable) {
    struct masked {
        uint16_t offset, mask, data;
    };
    constexpr masked values[] = {{2, 0xFFFE, 0x8082}, {3, 0xFFFF, 0x5570}, {4, 0x3FFF, 0x0025}, {5, 0x00FF, 0x0019},
                                 {6, 0x3FFF, 0x0081}, {7, 0x1FFF, 0x000C}, {8, 0x07FF, 0x00A0}};
    const lanes on = port.first_lane().on;
    const auto word = [&](int offset) { return pcs(static_cast<uint16_t>(0x9270 + 0x10 * set + offset)); };

    if (enable) {
        on.modify(word(0), 0xFF0F, uint32_t{set} << 8); // the speed id whose configuration this set replaces
        for (const masked& value : values) on.modify(word(value.offset), value.mask, value.data);
    } else {
        on.set(word(0), 0xFF00);
        for (const masked& value : values) on.set(word(value.offset), 0);
    }
}

void port_mode_update(const lanes& on) {
    const uint32_t now = on.get(reg::port_mode);
    uint32_t mode = now == four_lanes ? both_pairs : now < four_lanes ? now : 0;
    switch (on.mask()) {
    case 0xF: mode = four_lanes; break;
    case 0x3: mode |= lower_pair; break;
    case 0xC: mode |= upper_pair; break;
    case 0x1:
    case 0x2: mode &= upper_pair; break;
    case 0x4:
    case 0x8: mode &= lower_pair; break;
    }
    on.set_together({{reg::port_mode, mode}, {reg::single_port, 0}});
}

void port_mode_set(const lanes& on, placement port) {
    const uint32_t mode = on.get(reg::port_mode);
    if (mode > four_lanes) return on.fail(PHYHUB_E_FAIL);
    on.set(reg::port_mode, next_port_mode(mode, port));
}

void pll_change_announce(const phy& port) {
    port.on.set(port.core.layout.master_lane, port.place().first);
    port.on.set(port.core.layout.pll_changed, 1);
}

void fast_vco_update(const phy& port) { port.on.set(reg::fast_vco, port.on.get(port.pmd.pll_code) > 4); }

void tx_lane_ctrl_set(const lanes& on, tx_action action) {
    switch (action) {
    case tx_action::reset: return pulse(on, reg::tx_released);
    case tx_action::traffic_on: return on.set(reg::tx_enabled, 1);
    case tx_action::traffic_off: return on.set(reg::tx_enabled, 0);
    case tx_action::start: return on.set({{reg::tx_released, 1}, {reg::tx_enabled, 1}});
    case tx_action::stop: return on.set({{reg::tx_released, 0}, {reg::tx_enabled, 0}});
    }
}

void mode_select_write(const lanes& on, uint32_t fec_word) {
    enum : uint32_t { without_fec, with_rs_25g, with_base_r, with_rs };
    const uint32_t mode = fec_word & PHYHUB_FEC_RS ? with_rs : fec_word & PHYHUB_FEC_RS_25G ? with_rs_25g : with_base_r;
    on.set(reg::mode_select, fec_word & 1 ? mode : without_fec);
}

bits pcs_bypassed(const lanes& on) { return pcs(0xC330, is_model_21(on) ? 4 : 3); }

void pcs_training_set(const phy& port, bool enable) {
    const lanes first = port.first_lane().on;
    if (first.get(port.pmd.training) == uint32_t{enable}) return;

    // The first lane controls the others, so it is changed last.
    const std::vector<lanes> each = port.on.each();
    for (auto lane = each.rbegin(); lane != each.rend(); ++lane) lane->set(port.pmd.training, enable);
    if (!first.get(reg::speed_runs)) return;
    port.on.set(reg::speed_runs, 0);
    first.set(reg::speed_runs, 1);
}

void field_override_set(const lanes& on, uint16_t type, uint16_t value) {
    for (const field_override& row : field_overrides) {
        if (type == row.set_type) on.set({{row.field, value}, {row.enable, 1}});
        if (type == row.clear_type) on.set(row.enable, 0);
    }
}

void lane_swap_set(const lanes& on, bits swap, std::span<const uint32_t> map) {
    uint32_t word = 0;
    for (size_t i = 0; i < 4; ++i) word |= (map[i] & 3) << 2 * i;
    on.set(swap, word);
}

std::array<uint32_t, PHYHUB_MAX_LANES> lane_swap_get(const lanes& on, bits swap) {
    const uint32_t word = on.get(swap);
    return {word & 3, word >> 2 & 3, word >> 4 & 3, word >> 6 & 3};
}

bits rx_lane_swap_of(const lanes& on) { return is_model_21(on) ? reg::rx_lane_swap : reg::lane_swap; }

void an_timers_init(const lanes& on) {
    // clang-format off
    on.set({{pcs(0x9254), 666},    {pcs(0x9252), 0x14D4}, {pcs(0x9253), 2666},
            {pcs(0x9250), 0x10ED}, {pcs(0x9256), 0x3080}, {pcs(0x9255), 0x8382}});
    // clang-format on
}

void fec_state_clear(const lanes& on) {
    const lanes all = on.with_mask(0xF);
    all.set(pcs(0xC141), 0);
    if (!is_model_21(on)) return;

    read_to_clear(on, 0x9230, 0x9233);
    read_to_clear(on, 0x9238, 0x9239);
    for (const lanes& lane : all.each()) read_to_clear(lane, 0xC380, 0xC387);
}

}
