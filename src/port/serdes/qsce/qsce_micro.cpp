// The microcontroller of a qsce core: the access to its RAM, and the format of its configuration words.
#include "port/serdes/qsce/qsce_pmd.h"
#include <algorithm>
#include <cstdlib>

namespace serdes {
namespace {

// clang-format off
constexpr bits block_last  = pmd(0xD200),       address     = pmd(0xD201);
// These fields share the register 0xD202 with `clear`, `access_mode` and `by_bytes`, so writing 0
// to the whole register resets them together.
constexpr bits block_runs  = pmd(0xD202, 0),    block_stop  = pmd(0xD202, 1), block_writes = pmd(0xD202, 3);
constexpr bits clear       = pmd(0xD202, 15);
constexpr bits access_mode = pmd(0xD202, 8, 7), by_bytes    = pmd(0xD202, 9);
constexpr bits write_data  = pmd(0xD203),       read_data   = pmd(0xD204);
constexpr bits cleared     = pmd(0xD205, 15),   load_errors = pmd(0xD205, 1, 0);
// loader_off is the middle bit of loader_mode: loader_rests (binary 010) sets it, and loader_runs
// (101) clears it.
constexpr bits loader_mode = pmd(0xD20C, 2, 0), loader_off  = pmd(0xD20C, 1);
constexpr bits bus_clock   = pmd(0xD20D, 0),    bus_released = pmd(0xD20D, 1);
constexpr bits eye_range   = pmd(0xD040, 3);
// clang-format on

constexpr uint16_t single_access = 2, loader_runs = 5, loader_rests = 2, settle_ns = 80;
constexpr uint32_t vco_step_mhz = 250;

// The number after each member is its lowest bit in the lane's word. The medium takes bits 4 and
// 5, so the next field starts at 6; together the fields fill the ten bits of lane_word_bits.
constexpr lane_field lane_fields[] = {
    {&uc_lane_config::an_from_pcs, 0}, {&uc_lane_config::an_enabled, 1}, {&uc_lane_config::equaliser, 2},
    {&uc_lane_config::option3, 3},     {&uc_lane_config::media, 4, 3},   {&uc_lane_config::option6, 6},
    {&uc_lane_config::option7, 7},     {&uc_lane_config::option8, 8},    {&uc_lane_config::forced_speed, 9},
};

// Converts a value on its way to or from the RAM: the two bytes of a 16-bit word are swapped.
uint16_t in_transit(uc_size size, uint32_t value) {
    // Swapping twice restores the value, so reads and writes can share this function: 0x1234
    // becomes 0x3412, and the cast cuts off what the left shift moves above bit 15.
    return static_cast<uint16_t>(size == uc_size::byte ? value & 0xFF : value << 8 | value >> 8);
}

// Each single access has to choose its mode again, because bus_restart leaves access_mode at 0.
// The wait comes before the data registers are used.
void select(const lanes& on, uc_size size, uint16_t at) {
    on.set({{access_mode, single_access}, {by_bytes, size == uc_size::byte}, {address, at}});
    pmd_glue_delay_ns(on, settle_ns);
}

uint16_t qsce_pmd_uc_ram_read(const lanes& on, uc_size size, uint16_t at) {
    select(on, size, at);
    return in_transit(size, on.get(read_data));
}

void qsce_pmd_uc_ram_write(const lanes& on, uc_size size, uint16_t at, uint16_t value) {
    select(on, size, at);
    on.set(write_data, in_transit(size, value));
    pmd_glue_delay_ns(on, settle_ns);
}

// Without `hold`, the clock and the bus come up before the microcontroller is released. With it,
// the access registers are cleared and the loader rests.
void qsce_pmd_uc_ram_access_init(const micro_family&, const lanes& on, bool hold) {
    if (!hold) return on.set({{bus_clock, 1}, {bus_released, 1}, {qsce_uc_released, 1}});

    for (const uint16_t reg : std::array<uint16_t, 6>{0xD200, 0xD201, 0xD202, 0xD203, 0xD207, 0xD208})
        on.set(pmd(reg), 0);
    // Writing 0 to 0xD20D stops the bus clock and puts the bus back into reset.
    on.set({{pmd(0xD20A), 0x080F}, {pmd(0xD20C), loader_rests}, {pmd(0xD20D), 0}});
}

// Pulses the bus reset while the clock is on, then leaves the single-access mode, as the block
// transfer and the clearing need.
void bus_restart(const lanes& on) {
    on.set({{bus_clock, 1}, {bus_released, 1}, {bus_released, 0}, {bus_released, 1}, {access_mode, 0}});
}

void cleared_check(const lanes& on) {
    if (!on.get(cleared)) on.fail(micro_not_started);
}

// Stops the microcontroller, clears the RAM and then streams the image as one block from address
// 0. A null image is refused before any register changes.
void qsce_pmd_ucode_load(const micro_family&, const lanes& on, std::span<const uint8_t> image) {
    constexpr uint32_t clear_us = 300;
    if (!image.data()) return on.fail(bad_selector);

    // An image of 13 bytes is padded to 16: eight words are written, and block_last is 15, the
    // address of the last byte.
    const auto padded = static_cast<uint32_t>(image.size() + 7) & ~7U; // the RAM takes blocks of eight bytes
    on.set(qsce_uc_released, 0);
    bus_restart(on);
    on.set({{by_bytes, 0}, {address, 0}, {clear, 0}, {clear, 1}, {clear, 0}});
    on.wait(clear_us);
    cleared_check(on);

    on.set(block_last, padded - 1);
    on.set({{address, 0}, {block_stop, 0}, {block_writes, 1}, {block_runs, 1}});
    for (size_t i = 0; i < std::max(padded / 2, 1U); ++i) on.set(write_data, ucode_word(image, i));
    on.set({{block_writes, 0}, {block_runs, 0}, {block_stop, 1}});

    // The errors are read before block_stop goes back to 0, and reported afterwards, so a failed
    // load also leaves block_stop at 0.
    const bool failed = on.get(load_errors);
    on.set(block_stop, 0);
    if (failed) on.fail(load_failed);
}

// Here `clear` stays set during the whole wait, whereas the load pulses it first and then waits.
void qsce_pmd_uc_ram_clear(const lanes& on) {
    constexpr uint32_t clear_us = 500;
    on.set(loader_off, 0);
    bus_restart(on);
    on.set({{address, 0}, {clear, 0}, {clear, 1}});
    on.wait(clear_us);
    on.set(clear, 0);
    cleared_check(on);
}

// Bit 0 is the flag and bits 1 to 5 are the VCO's code. The word 0x27 has the flag set and the
// code 19, which means 5500 + 19 * 250 = 10250 MHz.
uc_core_config core_config_of(const micro_family& micro, uint32_t word) {
    const uint32_t code = word >> 1 & 31;
    return {.core_cfg_from_pcs = word & 1,
            .vco_code = code,
            .vco_mhz = micro.lowest_vco_mhz + code * vco_step_mhz,
            .word = word};
}

// A rate of 0 means that vco_code is used as it is. Other rates must not be below lowest_vco_mhz,
// as the subtraction is unsigned. They are rounded down to a step: 10312 gives 41 - 22 = 19, which
// reads back as 10250.
uint32_t core_word_of(const micro_family& micro, const uc_core_config& config) {
    const uint32_t code_of_rate = config.vco_mhz / vco_step_mhz - micro.lowest_vco_mhz / vco_step_mhz;
    return (config.vco_mhz ? code_of_rate : config.vco_code) << 1 | (config.core_cfg_from_pcs & 1);
}

// Interpolates between two steps. In the wide range, 180 eighths are step 22 and a half: the
// heights 138 and 150 give 144. At step 31 both neighbours are the same, so nothing is read beyond
// the top.
uint32_t eye_height(const micro_family&, const lanes& on, uint8_t eighths) {
    constexpr int32_t top_step = 31;
    const bool wide_range = on.get(eye_range);
    const int32_t step = eighths / 8, below = qsce_pmd_eye_v_scale(step, wide_range);
    const int32_t above = qsce_pmd_eye_v_scale(std::min(step + 1, top_step), wide_range);
    return static_cast<uint32_t>(below + (above - below) * (eighths % 8) / 8);
}

constexpr micro_generation generation = {
    .ram_read = qsce_pmd_uc_ram_read,
    .ram_write = qsce_pmd_uc_ram_write,
    .reset_set = qsce_pmd_uc_ram_access_init,
    .load = qsce_pmd_ucode_load,
    .ram_clear = qsce_pmd_uc_ram_clear,
    .loader_begin = [](const lanes& on, bool) { on.set(loader_mode, loader_runs); },
    .loader_end = [](const lanes& on) { on.set(loader_mode, loader_rests); },
    .lane_fields = lane_fields,
    .core_config_of = core_config_of,
    .core_word_of = core_word_of,
    .eye_height = eye_height,
};

}

// Above step 22 of the eye diagram, the steps are twice as high.
int32_t qsce_pmd_eye_v_scale(int32_t step, bool wide_range) {
    // Both formulas give 22 at step 22, so the scale has no jump; step 23 counts as 24 units. A
    // unit is 6.25 in the wide range and 3.75 otherwise, and the added 2 and 10 round to the
    // nearest whole number.
    constexpr int32_t fine_steps = 22;
    const int32_t steps = std::abs(step), units = steps <= fine_steps ? steps : 2 * steps - fine_steps;
    const int32_t height = wide_range ? (25 * units + 2) / 4 : (75 * units + 10) / 20;
    return step < 0 ? -height : height;
}

// core_word_bits covers the flag and the five-bit code that core_config_of takes apart, and
// lowest_vco_mhz is the frequency of code 0.
constexpr micro_family qsce_micro = {
    .generation = generation,
    .image = qsce_microcode,
    .program_bytes = 0x8000,
    .command = pmd(0xD00D),
    .data = pmd(0xD00E),
    .not_ready = poll_timeout,
    .core_variables = 0x50,
    .core_bytes = 256,
    .lane_variables = 0x400,
    .lane_bytes = 0x100,
    .eye_variable = 13,
    .stop_variable = 17,
    .core_word_bits = 0x3F,
    .lane_word_bits = 0x3FF,
    .lowest_vco_mhz = 5500,
    .stop_ms = 100,
    .can_force_stop = false,
    .held_lane_is_stopped = false,
};

}
