/*
 * Sets up and queries the parts of a PMD other than its analog taps and its microcontroller: PLL
 * settings, lane maps, power, loopbacks and the transmitter's phase interpolator. The functions
 * keep no state of their own; they take the places of the fields from the pmd_family record and
 * work on the registers through `lanes`. Several functions share fields, so they can undo each
 * other: loop timing and the interpolator override both use pi_enable, and squelch and loopback
 * signal both use rx_forced. Where several fields change, the order of the writes is usually
 * reversed for switching off.
 */
#include "port/serdes/pmd/pmd.h"
#include <algorithm>

namespace serdes {

namespace {

// The dividers of the PLL, indexed by the PLL code. If the PLL code of a family has only four bits, the family has the
// first sixteen dividers.
constexpr uint32_t integer_dividers[] = {64,  66,  80,  128, 132, 140, 160, 165, 168, 170,
                                         175, 180, 184, 200, 224, 264, 96,  120, 144, 198};

// The bits of the register that controls the phase interpolator, which shifts the transmitter's clock.
enum : uint8_t { pi_enable, pi_follows_receiver, pi_remote_loopback, pi_override };

bits part(bits reg, uint8_t high, uint8_t low) { return {reg.address, high, low}; }

bits pi(const pmd_family& family, uint8_t bit) { return part(family.tx_pi, bit, bit); }

// A register holds three lanes of 5 bits: lanes 0 to 2 are at bits 0, 5 and 10 of the first
// register, and lane 3 is at bit 0 of the second.
bits tx_lane(const pmd_family& family, uint8_t lane) {
    const auto low = static_cast<uint8_t>(lane % 3 * 5);
    return pmd(static_cast<uint16_t>(family.lane_maps + lane / 3), low + 4, low);
}

}

pmd_identity identity_get(const pmd_family& family, const lanes& on) {
    const auto get = [&on](bits reg, uint8_t high, uint8_t low) {
        return static_cast<uint8_t>(on.get(part(reg, high, low)));
    };
    const bits id = family.identity;
    return {get(id, 5, 0),
            {get(id, 8, 6), get(id, 10, 9), get(id, 13, 11), get(id, 15, 14)},
            get(family.capability, 5, 0),
            get(family.capability, 15, 12)};
}

void core_reset_release(const pmd_family& family, const lanes& on, uint32_t core_status) {
    if (core_status == 0) on.set({{family.core_awake, 1}, {family.core_released, 1}});
}

// Writes how many quarter cycles the reference clock has in a microsecond: 500 at 125 MHz, 625 at 156.25 MHz.
void core_heartbeat_set(const pmd_family& family, const lanes& on, uint32_t refclk) {
    // Any refclk other than 1 counts as 156.25 MHz.
    on.set(family.heartbeat, refclk == 1 ? 500 : 625);
}

void lane_clock_set(const pmd_family& family, const lanes& on, bool enable, uint32_t value, uint32_t flag) {
    constexpr uint32_t usual = 5;

    // Switching off restores the usual value but leaves the flag as it is.
    on.set(family.lane_clock, enable ? value : usual);
    if (enable && family.lane_clock_flag) on.set(*family.lane_clock_flag, flag);
}

pll_rate speed_to_pll(const pmd_family& family, const lanes& on, uint32_t refclk, uint32_t mbps) {
    for (const pll_rate& rate : family.rates) {
        if (rate.refclk == refclk && rate.mbps == mbps) return rate;
    }
    on.fail(bad_rate);
    return {};
}

uint32_t pll_code_to_divider(uint32_t code) { return code < std::size(integer_dividers) ? integer_dividers[code] : 0; }

// The code is the index in the table, so 66 gives 1 and 96 gives 16. The function doesn't know how
// wide a family's code is: codes from 16 on don't fit into four bits, and the caller has to check
// that.
std::optional<uint32_t> pll_divider_to_code(uint32_t divider) {
    const auto* const found = std::ranges::find(integer_dividers, divider);
    if (found == std::end(integer_dividers)) return {};
    return static_cast<uint32_t>(found - integer_dividers);
}

void tx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map) {
    // Only the low two bits of each lane's four are used. The map 0x3210 assigns each lane to
    // itself.
    for (uint8_t lane = 0; lane < 4; ++lane) on.set(tx_lane(family, lane), map >> 4 * lane & 3);
}

uint32_t tx_lane_map_get(const pmd_family& family, const lanes& on) {
    uint32_t map = 0;
    for (uint8_t lane = 0; lane < 4; ++lane) map |= (on.get(tx_lane(family, lane)) & 3) << 4 * lane;
    return map;
}

void rx_lane_map_set(const pmd_family& family, const lanes& on, uint32_t map) {
    const auto lane = [map](int number) { return map >> 4 * number & 3; };
    // Bits 4 to 0 of this register belong to transmit lane 3 (see tx_lane), so they are left out
    // of the field. For the map 0x3210, 0x20 is written here and 0x302 to the next register.
    on.set(pmd(family.lane_maps + 1, 14, 5), lane(1) << 5 | lane(0));
    on.set(pmd(family.lane_maps + 2), lane(3) << 8 | lane(2));
}

void osr_mode_set(const pmd_family& family, const lanes& on, uint32_t mode) {
    // The mode is written before it is forced, so that an old mode doesn't take effect in between.
    on.set(family.osr_mode, mode);
    on.set(family.osr_forced, 1);
}

uint32_t osr_mode_get(const pmd_family& family, const lanes& on) {
    return on.get(on.get(family.osr_forced) ? family.osr_mode : family.osr_resolved);
}

void training_write(const pmd_family& family, const lanes& on, bool enable) {
    on.set(family.training, enable);
    if (family.training_restart) on.set(*family.training_restart, enable);
}

void training_enable_set(const pmd_family& family, const lanes& on, bool enable) {
    training_write(family, on, enable);
    // Pulses the reset of a running lane, so that it starts again with the new setting. A lane
    // that is held in reset stays there.
    if (on.get(family.lane_released)) on.set({{family.lane_released, 0}, {family.lane_released, 1}});
}

void polarity_set(const pmd_family& family, const lanes& on, uint32_t tx, uint32_t rx) {
    on.set(family.tx_invert, tx);
    on.set(family.rx_invert, rx);
}

void lane_power_set(const pmd_family& family, const lanes& on, lane_power state) {
    switch (state) {
    // Powering on doesn't release the lane from reset. After deep_off, which clears lane_released,
    // the caller has to set that field again.
    case lane_power::on:
        on.set({{family.tx_power_down, 0}, {family.rx_power_down, 0}});
        return lane_clock_gate_set(family, on, false);
    case lane_power::off: return on.set({{family.rx_power_down, 1}, {family.tx_power_down, 1}});
    case lane_power::deep_off:
        lane_power_set(family, on, lane_power::off);
        lane_clock_gate_set(family, on, true);
        return on.set(family.lane_released, 0);
    case lane_power::tx_off: return on.set(family.tx_power_down, 1);
    case lane_power::rx_off: return on.set(family.rx_power_down, 1);
    }
    on.fail(bad_selector);
}

void lane_clock_gate_set(const pmd_family& family, const lanes& on, bool gated) {
    // Bits 3 and 4 are written in all the registers before bit 0 changes in the first one, which
    // is why there are two loops.
    for (const uint16_t reg : family.clock_gates) on.set({{pmd(reg, 4), 0}, {pmd(reg, 3), gated}});
    for (const uint16_t reg : family.clock_gates) on.set(pmd(reg, 0), gated);
}

void rx_squelch_set(const pmd_family& family, const lanes& on, bool deaf) {
    // Forces the receiver to see no signal. loopback_signal_set uses the same two fields, so the
    // later call wins, and switching either off ends the forcing for both.
    on.set({{family.rx_forced, deaf}, {family.rx_forced_signal, 0}});
}

void digital_loopback_set(const pmd_family& family, const lanes& on, bool enable) {
    if (family.line_input) on.set(*family.line_input, !enable);
    on.set(family.digital_loopback, enable);
}

void loopback_signal_set(const pmd_family& family, const lanes& on, bool enable) {
    on.set({{family.rx_forced, enable}, {family.rx_forced_signal, enable}});
}

void remote_loopback_set(const pmd_family& family, const lanes& on, bool enable) {
    if (enable) {
        // The transmitter has to run on the receiver's clock before it sends back the received
        // data, so loop timing comes first and is ended last. Switching the loopback off also ends
        // a loop timing that the caller had started separately.
        loop_timing_set(family, on, true);
        on.set({{pi(family, pi_remote_loopback), 1}, {family.remote_loopback, 1}});
        on.wait(50);
    } else {
        on.set({{family.remote_loopback, 0}, {pi(family, pi_remote_loopback), 0}});
        loop_timing_set(family, on, false);
    }
}

void loop_timing_set(const pmd_family& family, const lanes& on, bool enable) {
    if (enable) {
        on.set(family.loop_timing, 1);
        if (family.before_loop_timing) family.before_loop_timing(on);
        on.set({{pi(family, pi_enable), 1}, {pi(family, pi_follows_receiver), 1}});
        on.wait(25);
    } else {
        // This also clears pi_enable, on which an override set by tx_pi_override_set depends.
        on.set({{pi(family, pi_follows_receiver), 0}, {pi(family, pi_enable), 0}, {family.loop_timing, 0}});
    }
}

void tx_pi_override_set(const pmd_family& family, const lanes& on, bool enable, int32_t value) {
    if (enable) {
        on.set({{pi(family, pi_enable), 1}, {pi(family, pi_override), 1}});
        on.set(family.tx_pi_value, static_cast<uint32_t>(value));
    } else {
        // The value returns to 0 while the override is still on, before the interpolator is
        // released.
        on.set({{family.tx_pi_value, 0}, {pi(family, pi_override), 0}, {pi(family, pi_enable), 0}});
    }
}

int32_t tx_pi_override_get(const pmd_family& family, const lanes& on) {
    // Loop timing sets pi_enable too. In that case the field itself is returned, which
    // tx_pi_override_set leaves at 0 when it ends an override.
    return on.get(pi(family, pi_enable)) ? on.get_signed(family.tx_pi_value) : 0;
}

int32_t rx_ppm_get(const pmd_family& family, const lanes& on) {
    constexpr int32_t counts_per_ppm = 84;
    // The division rounds towards 0: 168 counts are 2 ppm, -100 counts are -1, and fewer than 84
    // counts either way are 0.
    return on.get_signed(family.rx_offset) / counts_per_ppm;
}

}
