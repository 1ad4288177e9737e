#include "port/serdes/qscf/qscf_pmd.h"
#include "port/serdes/pmd/micro.h"

using namespace serdes;

namespace {

// clang-format off
constexpr tx_parameter tx_parameters[] = {
    // written              read                least  most
    {pmd(0xD094, 4, 0),   pmd(0xD133, 4, 0),     0,   31,  bad_tx_taps | 0x01},
    {pmd(0xD095, 6, 0),   pmd(0xD134, 6, 0),     0,  112,  bad_tx_taps | 0x02},
    {pmd(0xD094, 13, 8),  pmd(0xD133, 13, 8),    0,   63,  bad_tx_taps | 0x04},
    {pmd(0xD131, 4, 0),   pmd(0xD136, 12, 8),  -15,   15,  bad_tx_taps | 0x08},
    {pmd(0xD132, 3, 0),   pmd(0xD137, 3, 0),    -7,    7,  bad_tx_taps | 0x10},
    {pmd(0xD0D2, 3, 0),   pmd(0xD0D2, 3, 0),     0,   15,  bad_amplitude},
    {pmd(0xD0D2, 14, 13), pmd(0xD0D2, 14, 13),   0,    2,  bad_selector},
};

constexpr pll_rate rates[] = {
    {0, 20625, 20625,  4, 0}, {0, 10312, 20625,  4, 1},
    {0, 21875, 21875,  5, 0}, {0, 10937, 21875,  5, 1},
    {0, 25000, 25000,  6, 0}, {0, 12500, 25000,  6, 1}, {0, 6250, 25000,  6, 2},
    {0, 25781, 25781,  7, 0},
    {0, 27343, 27343, 10, 0},
    {0, 28125, 28125, 11, 0},
    {1, 20625, 20625,  7, 0}, {1, 10312, 20625,  7, 1}, {1, 1250, 20625,  7, 8},
    {1, 21875, 21875, 10, 0}, {1, 10937, 21875, 10, 1},
    {1, 22500, 22500, 11, 0}, {1, 11250, 22500, 11, 1},
    {1, 23000, 23000, 12, 0}, {1, 11500, 23000, 12, 1}, {1, 5750, 23000, 12, 2},
    {1, 25000, 25000, 13, 0}, {1, 12500, 25000, 13, 1}, {1, 6250, 25000, 13, 2},
    {1, 28000, 28000, 14, 0},
};
// clang-format on

constexpr uint16_t clock_gates[] = {0xD0B7};
constexpr step last_reset_values[] = {{pmd(0xD226), 0}, {pmd(0xD225), 0x0401}};

constexpr micro_family micro = {
    .image = qscf_microcode,
    .program_bytes = 0x8000,
    .last_reset_values = last_reset_values,
    .not_ready = poll_timeout,
    .core_bytes = 64,
    .lane_variables = 0x420,
    .core_word_bits = 0x3FF,
    .lane_word_bits = 0xFFF,
    .lowest_vco_mhz = 14'000,
    .eye_millivolts = 300,
    .stop_ms = 100,
    .can_force_stop = false,
    .held_lane_is_stopped = false,
};

// With loop timing, the transmitter uses the clock of the received signal. In two oversampling modes, this works only
// if the input from the line is switched on.
void before_loop_timing(const lanes& on) {
    const uint32_t mode = on.get(pmd(0xD0BB, 3, 0));
    if (mode == 8 || mode == 12) on.set(*qscf_pmd.line_input, 1);
}

}

constexpr pmd_family serdes::qscf_pmd = {
    .micro = micro,
    .pll_code = pmd(0xD147, 3, 0),
    .lane_released = pmd(0xD0B1, 1),
    .lane_status = pmd(0xD0B9, 2, 0),
    .tx_disable = pmd(0xD139, 0),
    .pcs_bypass = pmd(0xD139, 1),
    .tx_power_down = pmd(0xD0B1, 3),
    .rx_power_down = pmd(0xD0B1, 2),
    .line_input = pmd(0xD053, 10),
    .clock_gates = clock_gates,
    .lane_clock = pmd(0xD112, 4, 1),
    .lane_clock_flag = pmd(0xD112, 0),
    .tx = tx_parameters,
    .vga = pmd(0xD04D, 14, 8),
    .most_vga = 39,
    .rates = rates,
    .before_loop_timing = before_loop_timing,
};

void qscf_pmd_osr_div_set(const lanes& on, uint32_t index) {
    constexpr uint8_t codes[] = {3, 4, 5, 6, 7, 8, 10, 11, 12, 13, 14, 15, 11};
    constexpr uint32_t low_vco = 12; // divider 180 again, for the slower reference clock

    core_held_check(qscf_pmd, on);
    if (index >= std::size(codes)) return on.fail(bad_pll_setting);

    on.set(qscf_pmd.pll_code, codes[index]);
    if (index == low_vco) on.set({{pmd(0xD114, 14), 1}, {pmd(0xD114, 13, 12), 3}, {pmd(0xD111, 10), 0}});
}
