// The PMD of a SerDes core: its analog lanes, its PLL with the oscillator (VCO), and its microcontroller (micro.h). The
// functions are the same for all families of cores; a constant record, pmd_family, describes each family. A function
// that fails stores a pmd_error in the status of its `lanes`.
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
    bad_tx_taps = 0x100, // plus one bit for each rule that is broken
    bad_dfe_tap = 0x200,
    bad_rate = 0x300,
};

// These numbers select an analog parameter of the transmitter (tx_...) or of the receiver (rx_...). Tap n of the DFE,
// the receiver's equaliser, is rx_dfe1 + n - 1. There are up to 14 taps.
enum : uint32_t { tx_pre, tx_main, tx_post1, tx_post2, tx_post3, tx_amplitude, tx_driver_mode };
enum : uint32_t { rx_peaking, rx_peaking2, rx_vga, rx_dfe1 };

enum class lane_power { on, off, deep_off, tx_off, rx_off };

struct tx_parameter {
    bits written, read;
    int8_t least, most;
    int refusal;
    std::optional<bits> sign = {}; // the sign bit, if the field holds only the magnitude
};

struct pll_rate {
    uint32_t refclk, mbps; // refclk is 0 for 156.25 MHz, 1 for 125 MHz
    uint32_t vco_mhz, pll_code, osr_mode;
};

struct micro_family;
struct pmd_family;

// Write and read the VGA (the receiver's amplifier) and the DFE taps of a Qscf or Qscf16 core.
void equaliser_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int32_t equaliser_get(const pmd_family& family, const lanes& on, uint32_t selector);

// The places of a family's register fields. The default values are those of Qscf and Qscf16. To read or write a single
// field, use it directly: port.set(family.tx_disable, 1).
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
    std::optional<bits> training_restart = {};  // is switched on and off together with the training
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
    std::optional<bits> line_input = {};   // is cleared while the digital loopback is on
    uint16_t lane_maps = 0xD10B;           // the first of three registers; kavrel16 has other ones
    std::span<const uint16_t> clock_gates; // the registers that switch a lane's clocks off
    bits lane_clock = {};
    std::optional<bits> lane_clock_flag = {};

    std::span<const tx_parameter> tx; // indexed by the selectors tx_...
    std::optional<bits> tx_load = {}; // a write of 1 applies the taps; only some PMDs have this field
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
    std::array<uint8_t, 4> revision; // four fields, the one with the lowest bits first
    uint8_t abilities, lane_count;
};
pmd_identity identity_get(const pmd_family& family, const lanes& on);

// Releases the core from reset, but only if CORE_STATUS is 0.
void core_reset_release(const pmd_family& family, const lanes& on, uint32_t core_status);
void core_heartbeat_set(const pmd_family& family, const lanes& on, uint32_t refclk);
void lane_clock_set(const pmd_family& family, const lanes& on, bool enable, uint32_t value, uint32_t flag);
// Finds the setting of the PLL for a line rate. If there is none, the function fails, and all members of the result are
// 0.
pll_rate speed_to_pll(const pmd_family& family, const lanes& on, uint32_t refclk, uint32_t mbps);
// Returns the divider of the PLL that a PLL code stands for, or 0 if the code is unknown.
uint32_t pll_code_to_divider(uint32_t code);
// Returns the PLL code of a divider, or nothing if the divider has no code. In that case the PLL needs its fractional
// mode.
std::optional<uint32_t> pll_divider_to_code(uint32_t divider);

// A lane map has four bits for each lane, with lane 0 in the lowest bits.
void tx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map);
uint32_t tx_lane_map_get(const pmd_family& family, const lanes& on);
void rx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map);

void osr_mode_set(const pmd_family& family, const lanes& on, uint32_t mode);
uint32_t osr_mode_get(const pmd_family& family, const lanes& on);
void training_write(const pmd_family& family, const lanes& on, bool enable);
// Switches link training on or off. If the lane is running, it is restarted.
void training_enable_set(const pmd_family& family, const lanes& on, bool enable);
void polarity_set(const pmd_family& family, const lanes& on, uint32_t tx, uint32_t rx);
void lane_power_set(const pmd_family& family, const lanes& on, lane_power state);
void lane_clock_gate_set(const pmd_family& family, const lanes& on, bool gated);
void rx_squelch_set(const pmd_family& family, const lanes& on, bool deaf);

void digital_loopback_set(const pmd_family& family, const lanes& on, bool enable);
// Makes the receiver act as if it had a signal, because the line has none during a loopback.
void loopback_signal_set(const pmd_family& family, const lanes& on, bool enable);
void remote_loopback_set(const pmd_family& family, const lanes& on, bool enable);
void loop_timing_set(const pmd_family& family, const lanes& on, bool enable);
void tx_pi_override_set(const pmd_family& family, const lanes& on, bool enable, int32_t value);
int32_t tx_pi_override_get(const pmd_family& family, const lanes& on); // returns 0 while the override is off
int32_t rx_ppm_get(const pmd_family& family, const lanes& on);

void tx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int8_t tx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector);
// Writes the value of one transmitter tap, or fails if the value is out of range. If the PMD has the field tx_load, the
// transmitter keeps its old value until the caller sets tx_load to 1. tx_afe_set writes a tap and then sets tx_load.
void tx_tap_write(const tx_parameter& tap, const lanes& on, int8_t value);
void rx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value);
int8_t rx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector);

}
