// Writes and reads the analog parameters of a lane by their selectors (pmd.h): the taps of the transmitter and the
// equaliser of the receiver.
#include "port/serdes/pmd/micro.h"
#include <cstdlib>

namespace serdes {

namespace {

constexpr bits dfe1 = pmd(0xD04D, 6, 0);
constexpr uint16_t vga_override = 0xD05C, dfe1_override = 0xD05D;
constexpr uint32_t dfe_taps = 14;

// Returns the register fields of a DFE tap, one for each of the receiver's four phases. Tap 1 isn't stored in this way.
std::array<bits, 4> phases_of(uint32_t tap) {
    // Taps 2 and 3 take two registers each, with two 5-bit phases per register: 0xD010 and 0xD011
    // for tap 2, 0xD012 and 0xD013 for tap 3. A tap below 2 would land in the registers of tap 3,
    // so the callers handle tap 1 themselves.
    if (tap <= 3) {
        const uint16_t even = tap == 2 ? 0xD010 : 0xD012, odd = even + 1;
        return {pmd(even, 12, 8), pmd(even, 4, 0), pmd(odd, 12, 8), pmd(odd, 4, 0)};
    }
    // One register holds all four phases, with 4 bits each. Taps 4 to 9 are at 0xD014 to 0xD019,
    // taps 10 to 14 at 0xD020 to 0xD024.
    const auto reg = static_cast<uint16_t>((tap <= 9 ? 0xD010 : 0xD016) + tap);
    return {pmd(reg, 15, 12), pmd(reg, 11, 8), pmd(reg, 7, 4), pmd(reg, 3, 0)};
}

void dfe_set(const lanes& on, uint32_t tap, int8_t value) {
    if (tap > dfe_taps) return on.fail(bad_selector);
    // The limits are symmetric: -16 would fit into a signed 5-bit field and -8 into a 4-bit one,
    // but both are refused.
    if (std::abs(value) > (tap <= 3 ? 15 : 7)) return on.fail(bad_dfe_tap);

    for (const bits phase : phases_of(tap)) on.set(phase, static_cast<uint32_t>(value));
}

int32_t dfe_get(const lanes& on, uint32_t tap) {
    if (tap > dfe_taps) on.fail(bad_selector);

    int32_t sum = 0;
    for (const bits phase : phases_of(tap)) sum += on.get_signed(phase);
    // The mean of the four phases, rounded down: a sum of 11 gives 2, and a sum of -5 gives -2.
    return sum >> 2;
}

void peaking_set(const lanes& on, bits field, uint8_t value) {
    // The width of the field sets the limit, for example 7 for bits 10 to 8. A negative value
    // arrives here as a large byte, -1 as 255, and is refused too.
    if (value > field.mask() >> field.low) on.fail(bad_peaking);
    on.set(field, value);
}

void override_set(const lanes& on, uint16_t reg, uint8_t value) {
    on.set({{pmd(reg, 14, 8), value}, {pmd(reg, 15), 1}});
}

}

void tx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value) {
    if (selector >= family.tx.size()) return on.fail(bad_selector);

    tx_tap_write(family.tx[selector], on, value);
    if (family.tx_load) on.set(*family.tx_load, 1);
}

void tx_tap_write(const tx_parameter& tap, const lanes& on, int8_t value) {
    if (value < tap.least || value > tap.most) return on.fail(tap.refusal);

    // With a sign bit, -5 is written as the magnitude 5 and a sign of 1.
    on.set(tap.written, static_cast<uint32_t>(tap.sign ? std::abs(value) : value));
    if (tap.sign) on.set(*tap.sign, value < 0);
}

int8_t tx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector) {
    if (selector >= family.tx.size()) {
        on.fail(bad_selector);
        return 0;
    }
    const tx_parameter& tap = family.tx[selector];
    if (!tap.sign && tap.least < 0) return static_cast<int8_t>(on.get_signed(tap.read));

    const uint32_t magnitude = on.get(tap.read);
    // The negation wraps around in 32 bits, and the cast restores the value: 5 becomes 0xFFFFFFFB
    // and then -5.
    return static_cast<int8_t>(tap.sign && on.get(*tap.sign) ? -magnitude : magnitude);
}

void equaliser_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value) {
    const auto byte = static_cast<uint8_t>(value);
    switch (selector) {
    case rx_vga:
        lane_stopped_check(family, on); // in a running lane, the microcontroller would overwrite the value
        if (byte > family.most_vga) on.fail(bad_vga);
        return override_set(on, vga_override, byte);
    case rx_dfe1: lane_stopped_check(family, on); return override_set(on, dfe1_override, byte);
    // Selector rx_dfe1 + 1 is tap 2. A selector below rx_vga wraps around to a huge tap number,
    // which dfe_set refuses.
    default: return dfe_set(on, selector - rx_dfe1 + 1, value);
    }
}

int32_t equaliser_get(const pmd_family& family, const lanes& on, uint32_t selector) {
    switch (selector) {
    case rx_vga: return static_cast<int32_t>(on.get(family.vga));
    case rx_dfe1: return on.get_signed(dfe1);
    default: return dfe_get(on, selector - rx_dfe1 + 1);
    }
}

void rx_afe_set(const pmd_family& family, const lanes& on, uint32_t selector, int8_t value) {
    if (selector >= rx_vga) return family.equaliser_write(family, on, selector, value);
    peaking_set(on, selector == rx_peaking ? family.peaking : family.peaking2, static_cast<uint8_t>(value));
}

int8_t rx_afe_get(const pmd_family& family, const lanes& on, uint32_t selector) {
    if (selector >= rx_vga) return static_cast<int8_t>(family.equaliser_read(family, on, selector));
    return static_cast<int8_t>(on.get(selector == rx_peaking ? family.peaking : family.peaking2));
}

}
