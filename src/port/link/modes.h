// The port modes. A port mode says how many ports the port macro has, and which of its four lanes belong to each port.
#pragma once
#include <cstdint>

namespace port {

// clang-format off
enum port_mode : uint8_t {
    mode_1x10g, mode_2x10g, mode_4x10g, mode_1x25g, mode_2x25g, mode_1x40g, mode_1x50g,
    // These two modes mean 2x10G if the port uses the board's first PHY. If it uses the second one, they mean 2x25G and
    // 1x50G.
    mode_2x10g_or_2x25g, mode_2x10g_or_1x50g,
    mode_1x100g, mode_2x50g, mode_4x25g,      // the modes after these are only used by the firmware
};
// clang-format on

inline constexpr int8_t not_routed = -1, routed_as_it_is = -2;

struct mode_traits {
    // The number of ports, and a mask of the lanes that the first port has. The second port has the lanes after these,
    // and so on. Both members are 0 if the tool can't set up this mode.
    uint8_t ports, first_lanes;
    uint32_t speed; // in Mb/s
    // config.cpp compares this number for two port modes, to decide whether the two middle ports change places.
    uint8_t port_class;
    uint8_t lane_bits; // for the mode register of the port macro
    int8_t routing;    // for the chip's mode register, or one of the two values above
};
mode_traits traits_of(uint8_t mode, bool second_phy = false);

// Returns the port mode to use if the port runs at SPEED. It differs from MODE only if MODE has a single port of 50G or
// 100G, because the number of lanes that such a port needs depends on its speed.
uint8_t mode_at_speed(uint8_t mode, uint32_t speed);

}
