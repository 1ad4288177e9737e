// A PHY's registers, and the steps that its sequences are lists of.
#pragma once
#include <cstdint>

namespace vlink {

struct reg {
    static constexpr uint8_t own_device = 0xFE, clause22 = 0xFF;
    uint8_t device;
    uint16_t number;
};

constexpr reg in_device(uint8_t device, uint32_t number) { return {device, static_cast<uint16_t>(number)}; }
constexpr reg pma(uint32_t number) { return in_device(1, number); }
constexpr reg wis(uint32_t number) { return in_device(2, number); }
constexpr reg pcs(uint32_t number) { return in_device(3, number); }
constexpr reg phy_xs(uint32_t number) { return in_device(4, number); }
constexpr reg dte_xs(uint32_t number) { return in_device(5, number); }
constexpr reg an(uint32_t number) { return in_device(7, number); }
constexpr reg vendor(uint32_t number) { return in_device(30, number); }
constexpr reg own(uint32_t number) { return in_device(reg::own_device, number); } // in the device of the PHY's record
constexpr reg mii(uint32_t number) { return in_device(reg::clause22, number); }

// Registers that the families have in common, and the bits of a control register.
inline constexpr reg pma_control = pma(0), pma_status = pma(1), pma_type = pma(7);
inline constexpr reg an_control = an(0), an_offer = an(0x11), an_partner_offer = an(0x14);
inline constexpr reg cl37_control = an(0xFFE0), cl37_offer = an(0xFFE4), cl37_partner = an(0xFFE5);
inline constexpr reg rx_alarm_control = pma(0x9000), tx_alarm_control = pma(0x9001), lasi_control = pma(0x9002);
inline constexpr reg rx_alarm = pma(0x9003), tx_alarm = pma(0x9004), lasi_status = pma(0x9005);
inline constexpr reg identifier = pma(0xC800), link_by_speed = pma(0xC820), message_out = pma(0xCA13);
inline constexpr reg version_high = pma(0xCA19), version_low = pma(0xCA1A), lane_address = own(0xFFDE);
namespace control {
inline constexpr uint32_t reset = 0x8000, loopback = 0x4000, speed_100 = 0x2000, autoneg = 0x1000, restart = 0x200;
inline constexpr uint32_t full_duplex = 0x100, speed_1000 = 0x40;
inline constexpr uint32_t negotiate = autoneg | restart, mode = speed_100 | autoneg | full_duplex | speed_1000;
}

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
constexpr step touch(reg at) { return {step::reads, at}; } // for what a read does: it clears latches, or flushes
constexpr step wait_us(uint32_t us) { return {step::waits, {}, 0, us}; }
constexpr step wait_ms(uint32_t ms) { return wait_us(1000 * ms); }
constexpr step note(const char* line) { return {step::traces, {}, 0, 0, line}; }
constexpr step gpio(uint16_t pin, bool level) { return {step::drives, {0, pin}, 0, level}; }
inline constexpr step await_reset = {step::awaits_reset}, select_lane = {step::selects_lane};

inline constexpr uint16_t reset_pin = 1, power_pin = 2; // of an external PHY

}
