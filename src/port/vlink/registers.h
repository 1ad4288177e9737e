// How the registers of a PHY are named, and the registers that several families of PHYs have in common.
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
// Returns the register with this number in the MDIO device that the PHY's record names.
constexpr reg own(uint32_t number) { return in_device(reg::own_device, number); }
constexpr reg mii(uint32_t number) { return in_device(reg::clause22, number); }

// clang-format off
inline constexpr reg pma_control      = pma(0),      pma_status       = pma(1),      pma_type         = pma(7);
inline constexpr reg training_control = pma(0x96),   status_of_10g    = pcs(0x20),   status_of_1g     = an(0x8304);
inline constexpr reg an_control       = an(0),       an_status        = an(1);
inline constexpr reg an_pause         = an(0x10),    an_offer         = an(0x11),    an_last_word     = an(0x12);
inline constexpr reg an_partner_pause = an(0x13),    an_partner_offer = an(0x14);
inline constexpr reg cl37_control     = an(0xFFE0),  cl37_offer       = an(0xFFE4),  cl37_partner     = an(0xFFE5);
inline constexpr reg rx_alarm_control = pma(0x9000), tx_alarm_control = pma(0x9001), lasi_control     = pma(0x9002);
inline constexpr reg rx_alarm         = pma(0x9003), tx_alarm         = pma(0x9004), lasi_status      = pma(0x9005);
inline constexpr reg identifier       = pma(0xC800), link_by_speed    = pma(0xC820), message_out      = pma(0xCA13);
inline constexpr reg version_high     = pma(0xCA19), version_low      = pma(0xCA1A), lane_address     = own(0xFFDE);
// clang-format on

inline constexpr uint32_t has_link = 4;                                     // in a status register
inline constexpr uint32_t has_1g_link = 2;                                  // in status_of_1g
inline constexpr uint32_t type_10g = 8, type_10g_kr = 0xB, type_1g = 0xD;   // in pma_type
inline constexpr uint32_t with_training = 2;                                // in training_control
inline constexpr uint32_t offers_1g = 0x20, offers_10g = 0x80;              // in an_offer
inline constexpr uint32_t cl37_full_duplex = 0x20, cl37_half_duplex = 0x40; // in cl37_offer

// Bits of a control register.
namespace control {
inline constexpr uint32_t reset = 0x8000, loopback = 0x4000, speed_100 = 0x2000, autoneg = 0x1000, power_down = 0x800;
inline constexpr uint32_t restart = 0x200, full_duplex = 0x100, speed_1000 = 0x40, speed_10g = speed_100 | speed_1000;
inline constexpr uint32_t negotiate = autoneg | restart, mode = speed_100 | autoneg | full_duplex | speed_1000;
}

// The internal SerDes, the Loomcore and the QP31 have these registers at the same numbers, but in different devices.
namespace serdes_reg {
inline constexpr uint32_t detection_of_10g = 0x8130, fiber_control = 0x8300, forced_speed = 0x8308;
inline constexpr uint32_t offer_beyond_1g = 0x8329, partner_beyond_1g = 0x832C, next_pages = 0x8350;
constexpr uint32_t tx_driver(uint32_t lane) { return 0x8067 + 16 * lane; }
constexpr uint32_t rx_equalizer(uint32_t lane) { return 0x80BC + 16 * lane; }
}

}
