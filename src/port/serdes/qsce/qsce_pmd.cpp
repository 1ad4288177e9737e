#include "port/serdes/qsce/qsce_pmd.h"
#include <cstdlib>

namespace serdes {
namespace {

// clang-format off
constexpr tx_parameter tx_parameters[] = {
    // written              read                least  most
    {pmd(0xD110, 4, 0),   pmd(0xD113, 4, 0),     0,   31,  bad_tx_taps | 0x01},
    {pmd(0xD111, 6, 0),   pmd(0xD114, 6, 0),     0,  112,  bad_tx_taps | 0x02},
    {pmd(0xD110, 10, 5),  pmd(0xD113, 10, 5),    0,   63,  bad_tx_taps | 0x04},
    {pmd(0xD111, 11, 7),  pmd(0xD116, 11, 7),  -15,   15,  bad_tx_taps | 0x08},
    {pmd(0xD119, 3, 0),   pmd(0xD116, 15, 12),  -7,    7,  bad_tx_taps | 0x10},
    {pmd(0xD0A2, 3, 0),   pmd(0xD0A2, 3, 0),     0,   15,  bad_amplitude},
    {pmd(0xD0A2, 14, 13), pmd(0xD0A2, 14, 13),   0,    2,  bad_selector},
};

// The line rates. In this family, the member pll_code holds the id of a divider (qsce_pll.cpp), not the PLL's code.
constexpr pll_rate rates[] = {
  // clock, Mb/s, VCO, id, oversampling
    {0,  6250,  6250,  0, 0}, {0, 3125,  6250,  0, 1}, {0, 1250, 6250, 0, 5},
    {0, 10312, 10312,  9, 0},
    {0, 10937, 10937, 11, 0},
    {0, 11250, 11250, 12, 0},
    {0, 11500, 11500, 13, 0}, {0, 5750, 11500, 13, 1},
    {0, 12500, 12500, 16, 0},
    {1,  5750,  5750,  2, 0},
    {1,  6250,  6250,  3, 0}, {1, 3125,  6250,  3, 1}, {1, 1250, 6250, 3, 5},
    {1, 10312, 10312, 18, 0},
    {1, 11500, 11500, 20, 0},
    {1, 12500, 12500, 21, 0},
};
// clang-format on

constexpr uint16_t clock_gates[] = {0xD087};

constexpr struct { int8_t least, most; } dfe_ranges[] = {{-128, 63}, {-31, 31}, {-31, 31}, {-15, 15}, {-15, 15}};

// The parameters of the receiver that the override register can force. The first two taps of the equaliser (DFE) also
// have one part for even bits and one for odd bits.
enum : uint16_t { vga, dfe1, dfe1_even, dfe1_odd, dfe2, dfe2_even, dfe2_odd, dfe3, dfe4, dfe5, sign2_even, sign2_odd };

constexpr bits override_code = pmd(0xD02B, 13, 9), override_value = pmd(0xD02B, 8, 0), override_now = pmd(0xD02B, 15);

void force(const lanes& on, uint16_t what, int value) {
    on.set({{override_code, what}, {override_value, static_cast<uint16_t>(value)}, {override_now, 1}});
}

void qsce_pmd_vga_set(const pmd_family& family, const lanes& on, uint8_t value) {
    lane_stopped_check(family, on);
    if (value > family.most_vga) on.fail(bad_vga);
    force(on, vga, value * 8);
}

void dfe_set(const pmd_family& family, const lanes& on, uint32_t index, int8_t value) {
    if (index >= std::size(dfe_ranges)) return on.fail(bad_selector);
    if (value < dfe_ranges[index].least || value > dfe_ranges[index].most) return on.fail(bad_dfe_tap | 1 << index);

    lane_stopped_check(family, on);
    if (index == 0) {
        force(on, dfe1_even, 0);
        force(on, dfe1_odd, 0);
        force(on, dfe1, value);
    } else if (index == 1) {
        force(on, dfe2_even, 0);
        force(on, dfe2_odd, 0);
        force(on, dfe2, std::abs(value));
        force(on, sign2_even, value < 0);
        force(on, sign2_odd, value < 0);
    } else {
        force(on, static_cast<uint16_t>(dfe3 + index - 2), value);
    }
}

void equaliser_write(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value) {
    if (selector == rx_vga) return qsce_pmd_vga_set(family, on, static_cast<uint8_t>(value));
    dfe_set(family, on, selector - rx_dfe1, value);
}

int32_t equaliser_read(const pmd_family& family, const lanes& on, uint32_t selector) {
    const auto get = [&](bits field) { return static_cast<int32_t>(on.get(field)); };
    switch (selector) {
    case rx_vga: return get(family.vga);
    case rx_dfe1: return get(pmd(0xD03B, 13, 11)) + get(pmd(0xD03B, 5, 0));
    case rx_dfe1 + 1: return (get(pmd(0xD03C, 13, 11)) + get(pmd(0xD03C, 4, 0))) * (get(pmd(0xD03C, 6)) ? -1 : 1);
    case rx_dfe1 + 2: return on.get_signed(pmd(0xD03D, 5, 0));
    case rx_dfe1 + 3: return on.get_signed(pmd(0xD03D, 10, 6));
    case rx_dfe1 + 4: return on.get_signed(pmd(0xD03D, 15, 11));
    default: on.fail(bad_selector); return 0;
    }
}

}

constexpr pmd_family qsce_pmd = {
    .micro = qsce_micro,
    .model = 26,
    .identity = pmd(0xD0F0),
    .capability = pmd(0xD0FA),
    .core_awake = pmd(0xD0F1, 0),
    .heartbeat = pmd(0xD0F4, 9, 0),
    .core_released = pmd(0xD0F4, 13),
    .core_status = pmd(0xD0F8, 2, 0),
    .core_power_down = pmd(0xD0F4, 14),
    .uc_active = pmd(0xD0F4, 15),
    .uc_hold = pmd(0xD083),
    .pll_code = pmd(0xD127, 3, 0),
    .lane_released = pmd(0xD081, 1),
    .lane_status = pmd(0xD089, 2, 0),
    .lane_awake = pmd(0xD08E, 0),
    .osr_mode = pmd(0xD080, 3, 0),
    .osr_forced = pmd(0xD080, 15),
    .osr_resolved = pmd(0xD08C, 3, 0),
    .training_restart = pmd(0x0096, 0),
    .tx_invert = pmd(0xD0E3, 0),
    .rx_invert = pmd(0xD0D3, 0),
    .tx_disable = pmd(0xD118, 0),
    .pcs_bypass = pmd(0xD118, 1),
    .rx_forced = pmd(0xD0C1, 7),
    .rx_forced_signal = pmd(0xD0C1, 8),
    .rx_restart = pmd(0xD019, 1),
    .signal = pmd(0xD0C8, 0),
    .rx_locked = pmd(0xD0DC, 0),
    .rx_offset = pmd(0xD005),
    .tx_pi = pmd(0xD070),
    .tx_pi_value = pmd(0xD071, 14, 0),
    .digital_loopback = pmd(0xD0D2, 0),
    .remote_loopback = pmd(0xD0E2, 0),
    .loop_timing = pmd(0xD0E4, 0),
    .tx_power_down = pmd(0xD081, 3),
    .rx_power_down = pmd(0xD081, 2),
    .tx_idle = std::nullopt,
    .lane_maps = 0xD0FB,
    .clock_gates = clock_gates,
    .tx = tx_parameters,
    .peaking = pmd(0xD041, 3, 0),
    .peaking2 = pmd(0xD042, 2, 0),
    .vga = pmd(0xD03A, 5, 0),
    .most_vga = 45,
    .equaliser_write = equaliser_write,
    .equaliser_read = equaliser_read,
    .rates = rates,
};

}
