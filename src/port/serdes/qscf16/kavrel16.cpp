#include "port/serdes/qscf16/kavrel16.h"
#include "formats/bytes.h"
#include "port/serdes/pmd/micro.h"
#include "port/serdes/pmd/window.h"
#include <cstdlib>

using namespace serdes;

namespace {

// clang-format off
constexpr tx_parameter tx_parameters[] = {
    // written             read                least  most                      sign
    {pmd(0xD131, 12, 8), pmd(0xD131, 12, 8),    0,   31,  bad_tx_taps | 0x01},
    {pmd(0xD130, 6, 0),  pmd(0xD130, 6, 0),     0,  127,  bad_tx_taps | 0x02},
    {pmd(0xD131, 5, 0),  pmd(0xD131, 5, 0),   -63,   63,  bad_tx_taps | 0x04, pmd(0xD131, 6)},
    {pmd(0xD132, 3, 0),  pmd(0xD132, 3, 0),   -15,   15,  bad_tx_taps | 0x08, pmd(0xD132, 4)},
    {pmd(0xD132, 10, 8), pmd(0xD132, 10, 8),   -7,    7,  bad_tx_taps | 0x10, pmd(0xD132, 11)},
    {pmd(0xD133, 6, 0),  pmd(0xD133, 6, 0),     0,  127,  bad_amplitude},     // the output stages that no tap uses
};

constexpr pll_rate rates[] = {
    {0, 20625, 20625,  4, 0}, {0, 10312, 20625,  4, 1},
    {0, 21875, 21875,  5, 0}, {0, 10937, 21875,  5, 1},
    {0, 25000, 25000,  6, 0}, {0, 12500, 25000,  6, 1}, {0, 6250, 25000,  6, 2},
    {0, 25781, 25781,  7, 0},
    {1, 20625, 20625,  7, 0}, {1, 10312, 20625,  7, 1},
    {1, 22500, 22500, 11, 0}, {1, 11250, 22500, 11, 1},
    {1, 23000, 23000, 12, 0}, {1, 11500, 23000, 12, 1}, {1, 5750, 23000, 12, 2},
    {1, 25000, 25000, 13, 0}, {1, 12500, 25000, 13, 1}, {1, 6250, 25000, 13, 2},
};
// clang-format on

constexpr uint16_t clock_gates[] = {0xD197, 0xD1A7};
constexpr step last_reset_values[] = {
    {pmd(0xD225), 0x8701}, {pmd(0xD226), 0}, {pmd(0xD228), 0x0101}, {pmd(0xD229), 0}, {pmd(0xD22A), 0}};

constexpr micro_family micro = {
    .image = kavrel16_microcode,
    .program_bytes = 0x14000,
    .rams_to_clear = 2,
    .last_reset_values = last_reset_values,
    .not_ready = command_timeout,
    .core_bytes = 256,
    .lane_variables = 0x480,
    .core_word_bits = 0x7FF,
    .lane_word_bits = 0x7FF,
    .lowest_vco_mhz = 14'500,
    .eye_millivolts = 263,
    .stop_ms = 200,
    .can_force_stop = true,
    .held_lane_is_stopped = true,
};

constexpr bits osr_overridden = pmd(0xD147, 10), osr_override = pmd(0xD147, 9, 6), osr_in_use = pmd(0xD0D9, 11, 8);
constexpr uint16_t lane_map = 0xD180;
constexpr uint16_t version_word = 4, version_byte = 14, tx_option = 24; // offsets in the core's variables
constexpr uint16_t info_address = 0x100, info_bytes = 112;
constexpr int tx_drivers = 100, least_main_lead = 8;

// Reads COUNT bytes of the RAM from START on, and appends them to BYTES. The RAM is read in aligned 16-bit words.
void read_run(const lanes& on, uint32_t start, uint32_t count, std::vector<uint8_t>& bytes) {
    on.set({{window::read_advances, 1}, {window::read_size, window::words}});
    on.set(window::read_high, start >> 16);
    on.set(window::read_low, start & ~1U);
    for (uint32_t address = start & ~1U; address < start + count; address += 2) {
        const uint32_t word = on.get(window::read_data);
        if (address >= start) bytes.push_back(static_cast<uint8_t>(word));
        if (address + 1 < start + count) bytes.push_back(static_cast<uint8_t>(word >> 8));
    }
}

std::optional<kavrel16_qsc_info_t> parse_info(formats::bytes block) {
    const auto format = formats::get<char>(block, 3);
    const auto lane_count = formats::get<uint8_t>(block, 0x0C);
    const bool known = (format >= '2' && format <= '9') || (format >= 'A' && format <= 'Z');
    if (!formats::text_in(block).starts_with("Inf") || !known || lane_count == 0) return {};

    return kavrel16_qsc_info_t{formats::get<uint32_t>(block, 4), lane_count,
                               uint32_t{formats::get<uint16_t>(block, 8)} / lane_count};
}

bool runs_known_version(const lanes& on) {
    const uint32_t high = uc_core_var_read(kavrel16_pmd, on, uc_size::word, version_word);
    const uint32_t version = high << 8 | uc_core_var_read(kavrel16_pmd, on, uc_size::byte, version_byte);
    return kavrel16_qsc_INTERNAL_info_block() && kavrel16_qsc_INTERNAL_info_block()->version == version;
}

bool names_each_lane(std::span<const uint8_t> map) {
    for (size_t lane = 0; lane < map.size(); ++lane) {
        if (std::ranges::count(map, lane) != 1) return false;
    }
    return true;
}

std::array<int8_t, 5> by_selector(const kavrel16_txfir_t& taps) {
    return {taps.pre, taps.main, taps.post1, taps.post2, taps.post3};
}

int post_drivers(const kavrel16_txfir_t& taps) {
    return std::abs(taps.post1) + std::abs(taps.post2) + std::abs(taps.post3);
}

int idle_drivers(const kavrel16_txfir_t& taps) { return tx_drivers - taps.pre - taps.main - post_drivers(taps); }

}

constexpr pmd_family serdes::kavrel16_pmd = {
    .micro = micro,
    .pll_code = pmd(0xD147, 4, 0),
    .lane_released = pmd(0xD0B1, 0),
    .lane_status = pmd(0xD1B9, 2, 0),
    .tx_disable = pmd(0xD13B, 0),
    .pcs_bypass = pmd(0xD13A, 3),
    .tx_power_down = pmd(0xD1A1, 0),
    .rx_power_down = pmd(0xD191, 0),
    .line_input = pmd(0xD161, 7),
    .clock_gates = clock_gates,
    .lane_clock = pmd(0xD112, 3, 0),
    .tx = tx_parameters,
    .tx_load = pmd(0xD134, 0),
    .vga = pmd(0xD04D, 14, 9),
    .most_vga = 37,
    .rates = rates,
};

std::vector<uint8_t> kavrel16_qsc_INTERNAL_rdblk_uc_generic_ram(const lanes& on, uint32_t ring, uint16_t ring_bytes,
                                                                uint16_t offset, uint16_t count) {
    if (count != 0 && offset >= ring_bytes) on.fail(bad_selector);

    std::vector<uint8_t> bytes;
    for (uint32_t at = offset; bytes.size() < count && on.ok(); at = 0)
        read_run(on, ring + at, std::min(count - static_cast<uint32_t>(bytes.size()), ring_bytes - at), bytes);
    return bytes;
}

void kavrel16_qsc_ucode_load_verify(const lanes& on, std::span<const uint8_t> image) {
    if (image.size() > micro.program_bytes) return on.fail(image_too_long);

    on.set({{window::read_advances, 1},
            {window::read_size, window::words},
            {window::read_high, 0},
            {window::read_low, 0}});
    for (size_t i = 0; i < window::words_in(image) && on.ok(); ++i) {
        if (on.get(window::read_data) != ucode_word(image, i)) on.fail(image_mismatch);
    }
    on.set(window::read_size, window::dwords);
}

void kavrel16_qsc_wait_uc_active(const lanes& on) {
    constexpr uint32_t polls = 10'000;
    for (uint32_t poll = 0; poll < polls && on.ok(); ++poll) {
        if (on.get(kavrel16_pmd.uc_active)) return;
        if (poll >= hasty_polls) on.wait(1);
    }
    on.fail(micro_not_started);
}

void kavrel16_qsc_set_core_config_from_pcs(const lanes& on, uint32_t flag) {
    uc_core_config config = uc_core_config_get(kavrel16_pmd, on);
    config.core_cfg_from_pcs = flag;
    uc_core_config_set(kavrel16_pmd, on, config);
}

void kavrel16_qsc_map_lanes(const lanes& on, std::span<const uint8_t> tx, std::span<const uint8_t> rx) {
    if (on.get(kavrel16_pmd.core_released) || on.get(window::core_released)) on.fail(map_while_running);
    if (identity_get(kavrel16_pmd, on).lane_count != tx.size() || rx.size() != tx.size()) on.fail(bad_lane_count);
    if (!names_each_lane(tx) || !names_each_lane(rx)) on.fail(bad_lane_map);

    for (uint16_t lane = 0; lane < std::min<size_t>(tx.size(), 4) && on.ok(); ++lane) {
        const uint16_t reg = lane_map + lane;
        on.set({{pmd(reg, 12, 8), tx[lane]}, {pmd(reg, 4, 0), rx[lane]}});
    }
}

std::optional<kavrel16_qsc_info_t>& kavrel16_qsc_INTERNAL_info_block() {
    static std::optional<kavrel16_qsc_info_t> info;
    return info;
}

void kavrel16_qsc_init_kavrel16_qsc_info(const lanes& on) {
    std::optional<kavrel16_qsc_info_t>& info = kavrel16_qsc_INTERNAL_info_block();
    if (info) return on.fail(runs_known_version(on) ? 0 : micro_not_started);

    const std::vector<uint8_t> block =
        kavrel16_qsc_INTERNAL_rdblk_uc_generic_ram(on, info_address, info_bytes, 0, info_bytes);
    if (on.ok()) info = parse_info(block);
    if (!info) on.fail(bad_info_block);
}

void kavrel16_qsc_INTERNAL_match_ucode_from_info(const lanes& on) {
    if (!runs_known_version(on)) on.fail(image_mismatch);
}

int kavrel16_qsc_validate_txfir_cfg(const kavrel16_txfir_t& taps) {
    int broken = 0;
    const tx_parameter* limits = tx_parameters;
    for (const int8_t value : by_selector(taps)) {
        if (value < limits->least || value > limits->most) broken |= limits->refusal;
        ++limits;
    }
    if (taps.main - std::abs(taps.pre) - post_drivers(taps) < least_main_lead) broken |= bad_tx_taps | 0x20;
    if (idle_drivers(taps) < 0) broken |= bad_tx_taps | 0x40;
    return broken;
}

void kavrel16_qsc_apply_txfir_cfg(const lanes& on, const kavrel16_txfir_t& taps) {
    on.fail(kavrel16_qsc_validate_txfir_cfg(taps));

    const tx_parameter* tap = tx_parameters;
    for (const int8_t value : by_selector(taps)) tx_tap_write(*tap++, on, value);
    // This call also applies the taps that have been written.
    tx_afe_set(kavrel16_pmd, on, tx_amplitude, static_cast<int8_t>(idle_drivers(taps)));
}

void kavrel16_pmd_osr_override_set(const lanes& on, bool enable, uint32_t mode) {
    on.set(osr_overridden, enable);
    if (enable) on.set(osr_override, mode);
}

uint32_t kavrel16_pmd_osr_override_get(const lanes& on) {
    return on.get(on.get(osr_overridden) ? osr_override : osr_in_use);
}

void kavrel16_pmd_ctrl_d110_set(const lanes& on) { on.set(pmd(0xD110, 1, 0), 3); }

void kavrel16_pmd_tx_option_set(const lanes& on, uint8_t value) {
    uc_core_var_write(kavrel16_pmd, on, uc_size::byte, tx_option, value);
}
