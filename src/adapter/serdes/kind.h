// The kinds of SerDes cores that can be simulated. The class Core (core.h) simulates all of them, and reads the
// differences from these descriptions.
#pragma once
#include "adapter/serdes/design.h"

namespace adapter::serdes {

struct Kind {
    const Design* design = &qscf_design;
    uint16_t serdes_id; // 0 if the core has no PCS
    Field lane_released, lane_status, pll_code;
    Field tx_disabled, tx_powered_down, rx_powered_down;
    // Whether the field `lane_status` becomes 0 when the lane leaves its reset. Otherwise it always reads as 7.
    bool lane_status_follows;
    std::span<const Need> own_needs = {}; // settings for speeds, in addition to those of the design
    bool has_speed_overrides;

    uint32_t lowest_vco_mhz;
    uint32_t program_bytes;
    uint16_t lane_variables;
    uint16_t image_bytes, image_crc; // size and CRC of the only microcode that the core can run
    bool announces_itself;           // the microcode sets its active bit and its version when it starts
};

// clang-format off
inline constexpr Need qscf_needs[] = {{60, 4, 53'000, 165, 1, 4}, {50, 2, 53'000, 175, 0}};
inline constexpr Need qscf16_needs[] = {
    {60, 4, 53'000, 175, 1, 4}, {20, 1, 25'000, 165, 0, 3}, {30, 2, 20'000, 132, 1}, {38, 2, 40'000, 132, 0},
    {54, 2, 50'000, 165, 0},
};
// clang-format on

inline constexpr Kind qsce = {
    .design = &qsce_design,
    .serdes_id = 0x00D2,
    .lane_released = {pmd, 0xD081, 0x2},
    .lane_status = {pmd, 0xD089, 0x7},
    .pll_code = {pmd, 0xD127, 0xF},
    .tx_disabled = {pmd, 0xD118, 0x1},
    .tx_powered_down = {pmd, 0xD081, 0x8},
    .rx_powered_down = {pmd, 0xD081, 0x4},
    .lane_status_follows = true,
    .has_speed_overrides = false,
    .lowest_vco_mhz = 5500,
    .program_bytes = 0x8000,
    .lane_variables = 0x400,
    .image_bytes = 0x7C00,
    .image_crc = 0x6105,
    .announces_itself = false,
};

inline constexpr Kind qscf = {
    .serdes_id = 0x40D4,
    .lane_released = {pmd, 0xD0B1, 0x2},
    .lane_status = {pmd, 0xD0B9, 0x7},
    .pll_code = {pmd, 0xD147, 0xF},
    .tx_disabled = {pmd, 0xD139, 0x1},
    .tx_powered_down = {pmd, 0xD0B1, 0x8},
    .rx_powered_down = {pmd, 0xD0B1, 0x4},
    .lane_status_follows = false,
    .own_needs = qscf_needs,
    .has_speed_overrides = false,
    .lowest_vco_mhz = 14'000,
    .program_bytes = 0x8000,
    .lane_variables = 0x420,
    .image_bytes = 0x7FFC,
    .image_crc = 0x2299,
    .announces_itself = false,
};

inline constexpr Kind qscf16 = {
    .serdes_id = 0x0115,
    .lane_released = {pmd, 0xD0B1, 0x1},
    .lane_status = {pmd, 0xD1B9, 0x7},
    .pll_code = {pmd, 0xD147, 0x1F},
    .tx_disabled = {pmd, 0xD13B, 0x1},
    .tx_powered_down = {pmd, 0xD1A1, 0x1},
    .rx_powered_down = {pmd, 0xD191, 0x1},
    .lane_status_follows = true,
    .own_needs = qscf16_needs,
    .has_speed_overrides = true,
    .lowest_vco_mhz = 14'500,
    .program_bytes = 0x14000,
    .lane_variables = 0x480,
    .image_bytes = 0x8FEC,
    .image_crc = 0xF411,
    .announces_itself = true,
};

}
