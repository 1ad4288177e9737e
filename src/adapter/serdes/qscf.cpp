// The registers and speeds of the SerDes cores qscf and qscf16.
#include "adapter/serdes/registers.h"

namespace adapter::serdes {

namespace {

// clang-format off
constexpr Need needs[] = {
  // id, lanes, Mb/s, VCO, oversampling, number of ids with these settings
    { 0, 1,  10'000, 132,  1, 4}, { 4, 1,  11'000, 140,  1, 4}, {  8, 1,  20'000, 132, 0, 4},
    {12, 1,  21'000, 140,  0, 4}, {16, 1,  25'000, 165,  0, 4}, { 20, 1,  27'000, 175, 0, 4},
    {24, 2,  20'000, 132,  1, 4}, {28, 2,  21'000, 140,  1, 4}, { 32, 2,  40'000, 132, 0, 4},
    {36, 2,  42'000, 140,  0, 4}, {40, 4,  40'000, 132,  1, 4}, { 44, 4,  42'000, 140, 1, 4},
    {48, 2,  50'000, 165,  0, 4}, {52, 2,  53'000, 175,  0, 4}, { 56, 4,  50'000, 165, 1, 4},
    {64, 4, 100'000, 165,  0, 4}, {68, 4, 106'000, 175,  0, 4}, {112, 1,  25'000, 165, 0, 4},
    {72, 2,  20'000, 140,  8},    {80, 2,  25'000, 140, 12},    { 88, 1,   1'000, 132, 8},
    {96, 1,   1'000, 165, 12},    {98, 4,  10'000, 160,  5},
    // Some speed ids have a second or third speed, if the VCO runs at another frequency.
    { 2, 1,  12'000, 160,  1},    {40, 4,  42'000, 140,  1, 3}, { 40, 4,  48'000, 160, 1, 3},
    {46, 4,  40'000, 132,  1},    {68, 4, 100'000, 165,  0, 3},
};

constexpr Ability abilities[] = {
  // id, lanes, Mb/s, field of our offer,   bits of the partner's offer
    {66, 4, 100'000, {pcs, 0xC1C4, 0x0018}, 0x0000'3000},
    {50, 2,  50'000, {pcs, 0xC1C1, 0x00C0}, 0x0300'0000},
    {42, 4,  40'000, {pcs, 0xC1C4, 0x0006}, 0x0000'0300},
    {18, 1,  25'000, {pcs, 0xC1C8, 0x0FFF}, 0x0000'8000},
    {18, 1,  25'000, {pcs, 0xC1C9, 0x0FFF}, 0x0000'4000},
    {18, 1,  25'000, {pcs, 0xC1C2, 0x0018}, 0x0030'0000},
    { 2, 1,  10'000, {pcs, 0xC1C4, 0x0001}, 0x0000'0080},
    {88, 1,   1'000, {pcs, 0xC1C4, 0x0020}, 0x0000'0020},
};
// clang-format on

constexpr double oversampling[] = {1, 2, 4, 0, 0, 8, 0, 0, 16.5, 0, 0, 0, 20.625};
constexpr double vco_step_mhz = 62.5;

bool is_shared(uint16_t reg) {
    const int row = reg >> 4;
    return (row >= 0xD10 && row <= 0xD12) || row == 0xD14 || row == 0xD18 || (row >= 0xD20 && row <= 0xD22);
}

double multiplier(Registers& registers, const Kind& kind) {
    constexpr double by_code[] = {64, 66, 80, 128, 132, 140, 160, 165, 168, 170, 175, 180, 184, 200, 224, 264};
    const uint16_t code = registers.get(kind.pll_code);
    return code < std::size(by_code) && !registers.get(qscf_design.pll_fractional) ? by_code[code] : 0;
}

}

constexpr Design qscf_design = {
    .model = 27,
    .identity = 0xD100,
    .signal = 0xD0E8,
    .locked = 0xD16C,
    .core_released = {pmd, 0xD104, 0x2000},
    .heartbeat = {pmd, 0xD104, 0x03FF},
    .pll_fractional = {pmd, 0xD119, 0x8000},
    .osr_mode = {pmd, 0xD0B0, 0x000F},
    .osr_forced = {pmd, 0xD0B0, 0x8000},
    .rx_forced = {pmd, 0xD0E1, 0x0080},
    .pmd_loopback = {pmd, 0xD162, 0x0001},
    .is_shared = is_shared,
    .multiplier = multiplier,
    .oversampling = oversampling,
    .vco_mhz = [](const Kind& kind, uint16_t word) { return kind.lowest_vco_mhz + (word & 0xFF) * vco_step_mhz; },
    .vco_step_mhz = vco_step_mhz,
    .has_block_window = false,
    .command = 0xD03D,
    .core_variables = 0x400,
    .lane_bytes = 0x130,
    .stopped_variable = 21,
    .link_up = {pcs, 0xC161, 0x0002},
    .link_fault = {pcs, 0xC160, 0x0004},
    .pcs_loopbacks = {pcs, 0x9009, 0x000F},
    .an_done = {pcs, 0xC1E9, 0x8000},
    .partner_pause = {pcs, 0xC1D5, 0x0C00},
    .an_control = 0xC1C0,
    .partner_pages = {0xC1D6, 0xC1DB},
    .needs = needs,
    .abilities = abilities,
};

}
