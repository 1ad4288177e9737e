// The PMD of a SerDes core: analog lanes, PLL and microcontroller. One engine, and a constant record for each family.
// A routine that fails leaves a pmd_error in its lanes' status. The microcontroller's side is in micro.h.
#pragma once
#include "port/serdes/lanes.h"
#include <array>
#include <optional>
#include <span>

namespace serdes {

enum pmd_error : int {
    bad_variable = 1,
    poll_timeout = 3,
    image_too_long = 12,
    micro_not_started = 13,
    load_failed = 14,
    image_mismatch = 15,
    bad_pll_setting = 17,
    bad_vga = 19,
    bad_peaking = 20,
    bad_amplitude = 21,
    command_failed = 24,
    access_failed = PMD_ACCESS_FAILED,
    bad_selector = 26,
    lane_not_stopped = 27,
    crc_mismatch = 28,
    core_not_held = 29,
    lane_not_held = 30,
    bad_info_block = 32,
    bad_refclk = 33,
    bad_divider = 34,
    bad_vco = 35,
    too_few_pll_values = 36,
    divider_mismatch = 37,
    bad_lane_count = 38,
    bad_lane_map = 39,
    map_while_running = 40,
    command_timeout = 54,
    bad_tx_taps = 0x100, // with a bit for each rule that is broken
    bad_dfe_tap = 0x200,
    bad_rate = 0x300,
};

// Selectors of the analog parameters. DFE tap n is rx_dfe1 + n - 1, up to tap 14.
enum : uint32_t { tx_pre, tx_main, tx_post1, tx_post2, tx_post3, tx_amplitude, tx_driver_mode };
enum : uint32_t { rx_peaking, rx_peaking2, rx_vga, rx_dfe1 };

enum class lane_power { on, off, deep_off, tx_off, rx_off };

struct tx_parameter {
    bits written, read;
    int8_t least, most;
    int refusal;
    std::optional<bits> sign = {}; // where the value is a magnitude with a sign, not a two's complement
};

struct pll_rate {
    uint32_t refclk, mbps; // the reference clock's code: 0 is 156.25 MHz, 1 is 125 MHz
    uint32_t vco_mhz, pll_code, osr_mode;
};

struct micro_family;
struct pmd_family;

// The VGA and the DFE taps, as the Qscf generation has them.
void equaliser_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int32_t equaliser_get(const pmd_family& family, const lanes& on, uint32_t selector);

// Fields with a value here are those of the Qscf generation. One that is only read or written needs no routine:
// port.set(family.tx_disable, 1).
// clang-format off
struct pmd_family {
    const micro_family& micro;
    uint8_t model = 27;

    bits identity          = pmd(0xD100),       capability       = pmd(0xD10A);
    bits core_awake        = pmd(0xD101, 0),    heartbeat        = pmd(0xD104, 9, 0);
    bits core_released     = pmd(0xD104, 13),   core_status      = pmd(0xD108, 2, 0);
    bits core_power_down   = pmd(0xD104, 14);
    bits uc_active         = pmd(0xD104, 15),   uc_hold          = pmd(0xD0B3, 0);
    bits pll_code;
    bits lane_released,                         lane_status;
    bits lane_awake        = pmd(0xD0BE, 0);
    bits osr_mode          = pmd(0xD0B0, 3, 0), osr_forced       = pmd(0xD0B0, 15);
    bits osr_resolved      = pmd(0xD0BC, 3, 0);
    bits training          = pmd(0x0096, 1),    trained          = pmd(0x0097, 0);
    std::optional<bits> training_restart = {};  // goes on and off with the training
    bits tx_invert         = pmd(0xD173, 0),    rx_invert        = pmd(0xD163, 0);
    bits tx_disable,                            pcs_bypass;
    bits rx_forced         = pmd(0xD0E1, 7),    rx_forced_signal = pmd(0xD0E1, 8);
    bits rx_restart        = pmd(0xD069, 1);
    bits signal            = pmd(0xD0E8, 0),    rx_locked        = pmd(0xD16C, 0);
    bits rx_offset         = pmd(0xD078);
    bits tx_pi             = pmd(0xD0A0),       tx_pi_value      = pmd(0xD0A1, 14, 0);
    bits digital_loopback  = pmd(0xD162, 0);
    bits remote_loopback   = pmd(0xD172, 0),    loop_timing      = pmd(0xD052, 6);
    bits tx_power_down,                         rx_power_down;
    std::optional<bits> tx_idle = pmd(0xD0D2, 15);
    std::optional<bits> line_input = {};   // cleared by the digital loopback
    uint16_t lane_maps = 0xD10B;           // the first of three registers; kavrel16 has its own
    std::span<const uint16_t> clock_gates; // registers
    bits lane_clock = {};
    std::optional<bits> lane_clock_flag = {};

    std::span<const tx_parameter> tx; // by selector
    std::optional<bits> tx_load = {}; // makes written taps count
    bits peaking = pmd(0xD000, 14, 11), peaking2 = pmd(0xD000, 10, 8), vga;
    int8_t most_vga;
    decltype(&equaliser_set) equaliser_write = equaliser_set;
    decltype(&equaliser_get) equaliser_read = equaliser_get;
    std::span<const pll_rate> rates;
    void (*before_loop_timing)(const lanes&) = nullptr;
};
// clang-format on

extern const pmd_family qsce_pmd, qscf_pmd, kavrel16_pmd;

struct pmd_identity {
    uint8_t model;
    std::array<uint8_t, 4> revision; // from the lowest bits up
    uint8_t abilities, lane_count;
};
pmd_identity identity_get(const pmd_family& family, const lanes& on);

void core_reset_release(const pmd_family& family, const lanes& on, uint32_t core_status); // only for status 0
void core_heartbeat_set(const pmd_family& family, const lanes& on, uint32_t refclk);
void lane_clock_set(const pmd_family& family, const lanes& on, bool enable, uint32_t value, uint32_t flag);
pll_rate speed_to_pll(const pmd_family& family, const lanes& on, uint32_t refclk, uint32_t mbps); // zeros on failure
uint32_t pll_code_to_divider(uint32_t code);                                                      // 0: no such code
std::optional<uint32_t> pll_divider_to_code(uint32_t divider); // none: it takes the fractional mode

// A nibble for each lane.
void tx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map);
uint32_t tx_lane_map_get(const pmd_family& family, const lanes& on);
void rx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map);

void osr_mode_set(const pmd_family& family, const lanes& on, uint32_t mode);
uint32_t osr_mode_get(const pmd_family& family, const lanes& on);
void training_write(const pmd_family& family, const lanes& on, bool enable);
void training_enable_set(const pmd_family& family, const lanes& on, bool enable); // restarts a running lane
void polarity_set(const pmd_family& family, const lanes& on, uint32_t tx, uint32_t rx);
void lane_power_set(const pmd_family& family, const lanes& on, lane_power state);
void lane_clock_gate_set(const pmd_family& family, const lanes& on, bool gated);
void rx_squelch_set(const pmd_family& family, const lanes& on, bool deaf);

void digital_loopback_set(const pmd_family& family, const lanes& on, bool enable);
void loopback_signal_set(const pmd_family& family, const lanes& on, bool enable); // the receiver believes in a signal
void remote_loopback_set(const pmd_family& family, const lanes& on, bool enable);
void loop_timing_set(const pmd_family& family, const lanes& on, bool enable);
void tx_pi_override_set(const pmd_family& family, const lanes& on, bool enable, int32_t value);
int32_t tx_pi_override_get(const pmd_family& family, const lanes& on); // 0 while it is off
int32_t rx_ppm_get(const pmd_family& family, const lanes& on);

void tx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int8_t tx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector);
void tx_tap_write(const tx_parameter& tap, const lanes& on, int8_t value); // checked, but not yet loaded
void rx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int8_t rx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector);

}
