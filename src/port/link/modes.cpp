#include "port/link/modes.h"
#include <iterator>

namespace port {

namespace {

constexpr uint8_t narrow = 0, paired = 0x1B, wide = 0x24;

// clang-format off
constexpr mode_traits modes[] = {
 // ports lanes    Mb/s  class  bits    routing
    {1,   0x1,   10'000,   0,   narrow, 1},               // 1x10G
    {2,   0x1,   10'000,   2,   narrow, 4},               // 2x10G
    {4,   0x1,   10'000,   4,   narrow, not_routed},      // 4x10G
    {1,   0x1,   25'000,   0,   narrow, 1},               // 1x25G
    {2,   0x1,   25'000,   2,   narrow, 2},               // 2x25G
    {1,   0xF,   40'000,   0,   wide,   0},               // 1x40G
    {1,   0x3,   50'000,   1,   wide,   1},               // 1x50G
    {2,   0x1,   10'000,   0,   narrow, 2},               // 2x10G, or second_2x25g
    {2,   0x1,   10'000,   0,   narrow, 2},               // 2x10G, or second_1x50g
    {1,   0xF,  100'000,   1,   wide,   1},               // 1x100G
    {2,   0x3,   50'000,   2,   paired, 2},               // 2x50G
    {4,   0x1,   25'000,   4,   narrow, 2},               // 4x25G
    {0,   0,    100'000,   2,   narrow, routed_as_it_is}, // 2x100G
    {0,   0,    100'000,   2,   wide,   routed_as_it_is}, // 2x100G PAM4
    {0,   0,    200'000,   1,   wide,   not_routed},      // 1x200G
    {0,   0,    100'000,   1,   wide,   routed_as_it_is}, // 1x100G PAM4
    {0,   0,     50'000,   1,   wide,   routed_as_it_is}, // 1x50G PAM4
    {0,   0,     50'000,   2,   wide,   routed_as_it_is}, // 2x50G PAM4
    {0,   0,    200'000,   2,   wide,   routed_as_it_is}, // 2x200G PAM4
    {0,   0,     10'000,   4,   wide,   routed_as_it_is}, // 4x50G
    {0,   0,     10'000,   4,   wide,   routed_as_it_is}, // 4x50G PAM4
};
constexpr mode_traits second_2x25g = {2, 0x1, 25'000, 0, narrow, 2};
constexpr mode_traits second_1x50g = {1, 0xC, 50'000, 0, wide,   1};
constexpr mode_traits unknown      = {0, 0,   10'000, 0, wide,   not_routed};
// clang-format on

}

mode_traits traits_of(uint8_t mode, bool second_phy) {
    if (second_phy && mode == mode_2x10g_or_2x25g) return second_2x25g;
    if (second_phy && mode == mode_2x10g_or_1x50g) return second_1x50g;
    return mode < std::size(modes) ? modes[mode] : unknown;
}

uint8_t mode_at_speed(uint8_t mode, uint32_t speed) {
    if (mode != mode_1x50g && mode != mode_1x100g) return mode;

    switch (speed) {
    case 1000: return mode_1x10g;
    case 25000: return mode_1x25g;
    case 40000: return mode_1x40g;
    case 10000:
    case 50000: return mode_1x50g;
    case 100000: return mode_1x100g;
    default: return mode;
    }
}

}
