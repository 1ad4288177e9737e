// The registers and speeds of the SerDes core qsce. The core negotiates only by clause 73 of IEEE 802.3. A port that
// needs three cores is reported as up when this core alone is set correctly.
#include "adapter/serdes/registers.h"

namespace adapter::serdes {

namespace {

// clang-format off
constexpr Need needs[] = {
    { 1, 1,      10, 40, 5}, { 2, 1,     100, 40, 5}, { 3, 1,   1'000, 40, 5}, { 6, 1,   2'500, 40, 1},
    {53, 1,      10, 66, 8}, {54, 1,     100, 66, 8}, {55, 1,   1'000, 66, 8}, {56, 1,   2'500, 66, 3},
    { 7, 1,   5'000, 40, 0}, {49, 1,   5'000, 66, 1}, {29, 1,  11'000, 70, 0},
    {28, 1,  10'000, 66, 0}, {28, 1,  11'000, 70, 0}, {28, 1,  12'000, 80, 0},
    {15, 2,   5'000, 40, 1}, {15, 2,  10'000, 40, 0}, {16, 2,   5'000, 40, 1}, {16, 2,  10'000, 40, 0},
    {20, 2,  13'000, 42, 0}, {22, 2,  15'750, 52, 0}, {26, 2,  20'000, 66, 0}, {26, 2,  21'000, 70, 0},
    {30, 2,  20'000, 66, 0}, {30, 2,  25'000, 80, 0}, {32, 2,  21'000, 70, 0},
    { 9, 4,  10'000, 40, 1}, {50, 4,  10'500, 42, 1}, {11, 4,  13'000, 52, 1}, {12, 4,  15'000, 60, 1},
    {13, 4,  16'000, 64, 1}, {14, 4,  20'000, 40, 0}, {17, 4,  20'000, 40, 0}, {19, 4,  21'000, 42, 0},
    {21, 4,  25'450, 42, 0}, {23, 4,  31'500, 52, 0}, {27, 4,  40'000, 66, 0}, {27, 4,  42'000, 70, 0},
    {33, 4,  40'000, 66, 0}, {33, 4,  48'000, 80, 0}, {35, 4,  42'000, 70, 0},
    {36, 4, 100'000, 66, 0}, {37, 4, 106'000, 70, 0}, {38, 4, 120'000, 66, 0}, {39, 4, 127'000, 70, 0},
};

constexpr Ability abilities[] = {
    {34, 4, 40'000, {pcs, 0xC186, 0x02}, 0x200},
    {33, 4, 40'000, {pcs, 0xC186, 0x04}, 0x100},
    {28, 1, 10'000, {pcs, 0xC186, 0x08}, 0x080},
    { 9, 4, 10'000, {pcs, 0xC186, 0x10}, 0x040},
    { 5, 1,  1'000, {pcs, 0xC186, 0x20}, 0x020},
};

// The taps of the transmitter are set through one register. Another register shows the setting that is in use.
constexpr struct {
    Field written, shown;
} taps[] = {
    {{pmd, 0xD110, 0x07FF}, {pmd, 0xD113, 0x07FF}}, {{pmd, 0xD111, 0x007F}, {pmd, 0xD114, 0x007F}},
    {{pmd, 0xD111, 0x0F80}, {pmd, 0xD116, 0x0F80}}, {{pmd, 0xD119, 0x000F}, {pmd, 0xD116, 0xF000}},
};

// The settings of the receiver also have two registers: one to force a value, and another that shows the forced value.
constexpr struct {
    uint16_t code;
    Field shown;
    int dropped_bits = 0;
} overrides[] = {
    {0, {pmd, 0xD03A, 0x003F}, 3}, {1, {pmd, 0xD03B, 0x003F}}, {2, {pmd, 0xD03B, 0x3800}},
    {4, {pmd, 0xD03C, 0x001F}},    {5, {pmd, 0xD03C, 0x3800}}, {10, {pmd, 0xD03C, 0x0040}},
    {7, {pmd, 0xD03D, 0x003F}},    {8, {pmd, 0xD03D, 0x07C0}}, {9, {pmd, 0xD03D, 0xF800}},
};
// clang-format on

constexpr Field override_code = {pmd, 0xD02B, 0x3E00}, override_value = {pmd, 0xD02B, 0x01FF},
                override_now = {pmd, 0xD02B, 0x8000};
constexpr double oversampling[] = {1, 2, 3, 3.3, 4, 5, 7.5, 8, 8.25, 10};
constexpr double vco_step_mhz = 250;

bool is_shared(uint16_t reg) {
    const int row = reg >> 4;
    return row == 0xD0B || row == 0xD0F || row == 0xD20 || reg == 0xD083 || reg == 0xD127;
}

void after_write(Registers& registers, uint8_t lane, uint16_t reg) {
    for (const auto& tap : taps) {
        if (reg == tap.written.reg) registers.set(tap.shown, lane, registers.get(tap.written, lane));
    }
    if (reg != override_now.reg || !registers.get(override_now, lane)) return;

    registers.set(override_now, lane, 0);
    for (const auto& row : overrides) {
        if (row.code == registers.get(override_code, lane))
            registers.set(row.shown, lane, uint32_t{registers.get(override_value, lane)} >> row.dropped_bits);
    }
}

double multiplier(Registers& registers, const Kind& kind) {
    constexpr double by_code[] = {46, 72, 40, 42, 48, 50, 52, 54, 60, 64, 66, 68, 70, 80, 92, 100};
    if (!registers.get(qsce_design.pll_fractional)) return by_code[registers.get(kind.pll_code)];

    const int fraction = registers.get({pmd, 0xD0B8, 0x0003}) << 16 | registers.at(pmd, 0, 0xD0B7);
    return registers.get({pmd, 0xD0B8, 0x3FF0}) + fraction / double{1 << 18};
}

}

constexpr Design qsce_design = {
    .model = 26,
    .identity = 0xD0F0,
    .signal = 0xD0C8,
    .locked = 0xD0DC,
    .core_released = {pmd, 0xD0F4, 0x2000},
    .heartbeat = {pmd, 0xD0F4, 0x03FF},
    .pll_fractional = {pmd, 0xD0B8, 0x8000},
    .osr_mode = {pmd, 0xD080, 0x000F},
    .osr_forced = {pmd, 0xD080, 0x8000},
    .rx_forced = {pmd, 0xD0C1, 0x0080},
    .pmd_loopback = {pmd, 0xD0D2, 0x0001},
    .is_shared = is_shared,
    .after_write = after_write,
    .multiplier = multiplier,
    .oversampling = oversampling,
    .vco_mhz = [](const Kind& kind, uint16_t word) { return kind.lowest_vco_mhz + (word >> 1 & 31) * vco_step_mhz; },
    .vco_step_mhz = vco_step_mhz,
    .has_block_window = true,
    .command = 0xD00D,
    .core_variables = 0x50,
    .lane_bytes = 0x100,
    .stopped_variable = 17,
    .link_up = {pcs, 0xC154, 0x0002},
    .link_fault = {pcs, 0xC153, 0x0100},
    .pcs_loopbacks = {pcs, 0x9009, 0x00F0},
    .an_done = {pcs, 0xC1AC, 0x8000},
    .partner_pause = {pcs, 0xC198, 0x0C00},
    .an_control = 0xC180,
    .partner_pages = {0xC199, 0xC19A},
    .needs = needs,
    .abilities = abilities,
};

}
