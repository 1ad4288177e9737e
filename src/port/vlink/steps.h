// The steps by which a PHY is set up. A sequence is a list of steps, such as writing a register or waiting for some
// time.
#pragma once
#include "port/vlink/registers.h"

namespace vlink {

struct step {
    enum kind : uint8_t { writes, changes, reads, waits, traces, drives, awaits_reset, selects_lane } does;
    reg at{};
    uint32_t mask = 0, value = 0;
    const char* text = nullptr;
};

constexpr step write(reg at, uint32_t value) { return {step::writes, at, 0, value}; }
constexpr step change(reg at, uint32_t cleared, uint32_t set) { return {step::changes, at, cleared, set}; }
constexpr step set(reg at, uint32_t bits) { return change(at, 0, bits); }
constexpr step clear(reg at, uint32_t bits) { return change(at, bits, 0); }
// Reads a register and ignores its value. This is used if the read itself has an effect, such as clearing a status bit.
constexpr step touch(reg at) { return {step::reads, at}; }
constexpr step wait_us(uint32_t us) { return {step::waits, {}, 0, us}; }
constexpr step wait_ms(uint32_t ms) { return wait_us(1000 * ms); }
constexpr step note(const char* line) { return {step::traces, {}, 0, 0, line}; }
constexpr step gpio(uint16_t pin, bool level) { return {step::drives, {0, pin}, 0, level}; }
inline constexpr step await_reset = {step::awaits_reset}, select_lane = {step::selects_lane};

inline constexpr uint16_t reset_pin = 1, power_pin = 2; // GPIO pins of an external PHY

}
