// The port modes: how the four lanes of the port macro are shared out among ports.
#pragma once
#include <cstdint>

namespace port {

// clang-format off
enum port_mode : uint8_t {
    mode_1x10g, mode_2x10g, mode_4x10g, mode_1x25g, mode_2x25g, mode_1x40g, mode_1x50g,
    mode_2x10g_or_2x25g, mode_2x10g_or_1x50g, // by the first PHY or the second
    mode_1x100g, mode_2x50g, mode_4x25g,      // the later ones are only the firmware's
};
// clang-format on

inline constexpr int8_t not_routed = -1, routed_as_it_is = -2;

struct mode_traits {
    uint8_t ports, first_lanes; // 0: the tool can't lay it out. The other ports' lanes follow those of the first.
    uint32_t speed;             // in Mb/s
    uint8_t port_class;         // its ports, where it can share a board with another mode
    uint8_t lane_bits;          // for the port macro
    int8_t routing;             // for the chip
};
mode_traits traits_of(uint8_t mode, bool second_phy = false);

// The one wide port of 50G or 100G takes the lanes that its speed needs; other modes stay.
uint8_t mode_at_speed(uint8_t mode, uint32_t speed);

}
