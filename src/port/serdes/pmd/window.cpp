// The microcontroller of a Qscf or Qscf16 core: the access to its RAM, and the format of its configuration words.
#include "port/serdes/pmd/window.h"
#include "port/serdes/pmd/micro.h"

namespace serdes {

namespace {

constexpr uint32_t clear_polls = 101, clear_poll_us = 2500;

constexpr lane_field lane_fields[] = {
    {&uc_lane_config::an_from_pcs, 0},      {&uc_lane_config::an_enabled, 1}, {&uc_lane_config::equaliser, 2},
    {&uc_lane_config::second_equaliser, 3}, {&uc_lane_config::option3, 4},    {&uc_lane_config::media, 5, 3},
    {&uc_lane_config::option6, 7},          {&uc_lane_config::option7, 8},    {&uc_lane_config::option8, 9},
    {&uc_lane_config::forced_speed, 10},    {&uc_lane_config::option10, 11},
};

void window_reset(const micro_family& micro, const lanes& on) {
    constexpr struct {
        uint16_t first, last, value;
    } runs[] = {{0xD200, 0xD202, 0}, {0xD204, 0xD20E, 0}, {0xD211, 0xD215, 0}, {0xD216, 0xD216, 7},
                {0xD217, 0xD21B, 0}, {0xD220, 0xD221, 0}, {0xD224, 0xD224, 0}};

    for (const auto& run : runs) {
        for (uint16_t reg = run.first; reg <= run.last; ++reg) on.set(pmd(reg), run.value);
    }
    on.set(micro.last_reset_values);
}

void reset_set(const micro_family& micro, const lanes& on, bool hold) {
    if (hold) {
        on.set({{window::core_clock, 0}, {window::bus_clock, 0}});
        window_reset(micro, on);
    } else {
        on.set(
            {{window::bus_clock, 1}, {window::bus_released, 1}, {window::core_clock, 1}, {window::core_released, 1}});
    }
}

void bus_restart(const lanes& on) {
    on.set({{window::bus_clock, 1}, {window::bus_released, 1}, {window::bus_released, 0}, {window::bus_released, 1}});
}

void cleared_wait(const lanes& on) {
    for (uint32_t poll = 0; poll < clear_polls && on.ok(); ++poll) {
        if (on.get(window::cleared)) return;
        on.wait(clear_poll_us);
    }
    on.fail(poll_timeout);
}

void load(const micro_family& micro, const lanes& on, std::span<const uint8_t> image) {
    bus_restart(on);
    for (uint32_t ram = 1; ram <= micro.rams_to_clear; ++ram) {
        on.set(window::clear, ram);
        cleared_wait(on);
    }
    on.set({{window::clear, 0},
            {window::write_advances, 1},
            {window::write_size, window::words},
            {window::write_high, 0},
            {window::write_low, 0}});
    for (size_t i = 0; i < window::words_in(image); ++i) on.set(window::write_data, ucode_word(image, i));
    on.set({{window::write_size, window::dwords}, {window::core_clock, 1}});
}

void uc_ram_clear(const lanes& on) {
    bus_restart(on);
    on.set(window::clear, 1);
    on.wait(1000);
    if (!on.get(window::cleared)) on.fail(micro_not_started);
    on.set(window::clear, 0);
}

void ext_ucode_load_begin(const lanes& on, bool wait) {
    on.set(
        {{window::loader_high, 0}, {window::loader_low, 0}, {window::loader_released, 1}, {window::loader_enabled, 1}});
    if (wait) on.wait(500);
}

void ext_ucode_load_end(const lanes& on) { on.set({{window::loader_enabled, 0}, {window::core_clock, 1}}); }

// Decodes the core's configuration word. Its VCO code counts steps of 62.5 MHz above the lowest frequency of the VCO.
uc_core_config core_config_of(const micro_family& micro, uint32_t word) {
    const uint32_t code = word & 0xFF;
    return {.core_cfg_from_pcs = word >> 8 & 1,
            .vco_code = code,
            .cfg_bit9 = word >> 9 & 1,
            .cfg_bit10 = (word & micro.core_word_bits) >> 10 & 1,
            .vco_mhz = micro.lowest_vco_mhz + (code * 125 + 1) / 2,
            .word = word};
}

uint32_t core_word_of(const micro_family& micro, const uc_core_config& config) {
    const auto steps = [](uint32_t mhz) { return (2 * mhz + 62) / 125; };
    const uint32_t code = config.vco_mhz ? steps(config.vco_mhz) - steps(micro.lowest_vco_mhz) : config.vco_code;
    return (code & 0xFF) | (config.core_cfg_from_pcs & 1) << 8 | (config.cfg_bit9 & 1) << 9 |
           (config.cfg_bit10 & 1) << 10;
}

// Returns the height in millivolts, as a signed number of 16 bits.
uint32_t eye_height(const micro_family& micro, const lanes&, uint8_t steps) {
    return static_cast<uint16_t>(static_cast<int8_t>(steps) * static_cast<int>(micro.eye_millivolts) / 127);
}

}

constexpr micro_generation qscf_generation = {
    .ram_read = uc_ram_read,
    .ram_write = uc_ram_write,
    .reset_set = reset_set,
    .load = load,
    .ram_clear = uc_ram_clear,
    .loader_begin = ext_ucode_load_begin,
    .loader_end = ext_ucode_load_end,
    .lane_fields = lane_fields,
    .core_config_of = core_config_of,
    .core_word_of = core_word_of,
    .eye_height = eye_height,
};

uint16_t uc_ram_read(const lanes& on, uc_size size, uint16_t address) {
    on.set({{window::read_advances, 0},
            {window::read_size, static_cast<uint16_t>(size)},
            {window::read_high, window::data_ram},
            {window::read_low, address}});
    return static_cast<uint16_t>(on.get(window::read_data) & (size == uc_size::byte ? 0xFF : 0xFFFF));
}

void uc_ram_write(const lanes& on, uc_size size, uint16_t address, uint16_t value) {
    on.set({{window::write_advances, 0},
            {window::write_size, static_cast<uint16_t>(size)},
            {window::write_high, window::data_ram},
            {window::write_low, address},
            {window::write_data, value}});
}

}
