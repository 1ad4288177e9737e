#include "port/serdes/pmd/micro.h"
#include "port/serdes/pmd/window.h"

namespace serdes {

namespace {

constexpr uint16_t ready = 0x80, failed = 0x40; // in the command register
constexpr uint32_t ready_polls = 100, active_polls = 10'000, hasty_polls = 11;
constexpr uint32_t held = 7; // a datapath's status
constexpr uint32_t resume_ms = 50;

enum : uint8_t { stop_gracefully, stop_at_once, resume };

// Where the fields lie in the lane's word.
constexpr struct {
    uint32_t uc_lane_config::*field;
    uint8_t low;
    uint32_t mask = 1;
} lane_fields[] = {
    {&uc_lane_config::an_from_pcs, 0},      {&uc_lane_config::an_enabled, 1}, {&uc_lane_config::equaliser, 2},
    {&uc_lane_config::second_equaliser, 3}, {&uc_lane_config::option3, 4},    {&uc_lane_config::media, 5, 3},
    {&uc_lane_config::option6, 7},          {&uc_lane_config::option7, 8},    {&uc_lane_config::option8, 9},
    {&uc_lane_config::forced_speed, 10},    {&uc_lane_config::option10, 11},
};

uint16_t variable(const lanes& on, uint32_t block, uint16_t block_bytes, uc_size size, uint16_t offset) {
    if (offset >= block_bytes || (size == uc_size::word && offset % 2 != 0)) on.fail(bad_variable);
    return static_cast<uint16_t>(block + offset);
}

uint16_t core_variable(const micro_family& micro, const lanes& on, uc_size size, uint16_t offset) {
    return variable(on, micro.core_variables, micro.core_bytes, size, offset);
}

uint16_t lane_variable(const micro_family& micro, const lanes& on, uc_size size, uint16_t offset) {
    const uint32_t block = micro.lane_variables + uint32_t{micro.lane_bytes} * phyhub_lane_index(on.access());
    return variable(on, block, micro.lane_bytes, size, offset);
}

// Bytes that follow each other in RAM; the window hands them out in aligned words.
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

void control(const pmd_family& family, const lanes& on, uint8_t what, uint32_t timeout_ms) {
    uc_cmd_send(family, on, uc_cmd_control, what);
    uc_ready_wait(family, on, timeout_ms);
}

bool force_stop(const pmd_family& family, const phyhub_access_t& access) {
    int status = 0;
    const lanes on(access, status);
    if ((lane_stopped_get(family, on) & 0x7F) == 0) control(family, on, stop_at_once, family.micro.stop_ms);
    return on.ok();
}

void window_reset(const micro_family& micro, const lanes& on) {
    constexpr struct {
        uint16_t first, last, value;
    } runs[] = {{0xD200, 0xD202, 0}, {0xD204, 0xD20E, 0}, {0xD211, 0xD215, 0}, {0xD216, 0xD216, 7},
                {0xD217, 0xD21B, 0}, {0xD220, 0xD221, 0}, {0xD224, 0xD224, 0}};

    for (const auto& run : runs) {
        for (uint16_t reg = run.first; reg <= run.last; ++reg) on.set(pmd(reg), run.value);
    }
    for (const step& next : micro.last_reset_values) on.set(next.field, next.value);
}

}

void uc_ready_wait(const pmd_family& family, const lanes& on, uint32_t timeout_ms) {
    const micro_family& micro = family.micro;
    for (uint32_t poll = 0; poll < ready_polls && on.ok(); ++poll) {
        const uint32_t state = on.get(micro.command) & (ready | failed);
        if (state == ready) return;
        if (state == (ready | failed)) {
            on.set({{micro.command, ready}, {micro.data, 0}});
            return on.fail(command_failed);
        }
        if (poll >= hasty_polls) on.wait(10 * timeout_ms);
    }
    on.modify(micro.command, ready, ready); // give the command up, so that the next one can be sent
    on.fail(micro.not_ready);
}

void uc_cmd_send(const pmd_family& family, const lanes& on, uint8_t command, uint8_t supplement,
                 std::optional<uint16_t> data) {
    uc_ready_wait(family, on, 1);
    if (data) on.set(family.micro.data, *data);
    on.set(family.micro.command, uint32_t{supplement} << 8 | command);
}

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

std::vector<uint8_t> uc_ring_read(const lanes& on, uint32_t ring, uint16_t ring_bytes, uint16_t offset,
                                  uint16_t count) {
    if (count != 0 && offset >= ring_bytes) on.fail(bad_selector);

    std::vector<uint8_t> bytes;
    for (uint32_t at = offset; bytes.size() < count && on.ok(); at = 0)
        read_run(on, ring + at, std::min(count - static_cast<uint32_t>(bytes.size()), ring_bytes - at), bytes);
    return bytes;
}

uint16_t uc_core_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset) {
    return uc_ram_read(on, size, core_variable(family.micro, on, size, offset));
}

uint16_t uc_lane_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset) {
    return uc_ram_read(on, size, lane_variable(family.micro, on, size, offset));
}

void uc_core_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value) {
    uc_ram_write(on, size, core_variable(family.micro, on, size, offset), value);
}

void uc_lane_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value) {
    uc_ram_write(on, size, lane_variable(family.micro, on, size, offset), value);
}

// The VCO's code counts steps of 62.5 MHz.
uc_core_config uc_core_config_get(const pmd_family& family, const lanes& on) {
    const uint32_t word = uc_core_var_read(family, on, uc_size::word, 0), code = word & 0xFF;
    return {.core_cfg_from_pcs = word >> 8 & 1,
            .vco_code = code,
            .cfg_bit9 = word >> 9 & 1,
            .cfg_bit10 = (word & family.micro.core_word_bits) >> 10 & 1,
            .vco_mhz = family.micro.lowest_vco_mhz + (code * 125 + 1) / 2,
            .word = word};
}

void uc_core_config_set(const pmd_family& family, const lanes& on, const uc_core_config& config) {
    const auto steps = [](uint32_t mhz) { return (2 * mhz + 62) / 125; };
    const uint32_t code = config.vco_mhz ? steps(config.vco_mhz) - steps(family.micro.lowest_vco_mhz) : config.vco_code;
    const uint32_t word =
        (code & 0xFF) | (config.core_cfg_from_pcs & 1) << 8 | (config.cfg_bit9 & 1) << 9 | (config.cfg_bit10 & 1) << 10;

    core_held_check(family, on);
    uc_core_var_write(family, on, uc_size::word, 0, static_cast<uint16_t>(word & family.micro.core_word_bits));
}

uc_lane_config uc_lane_config_get(const pmd_family& family, const lanes& on) {
    uc_lane_config config = {.word = uc_lane_var_read(family, on, uc_size::word, 0)};
    const uint32_t known = config.word & family.micro.lane_word_bits;
    for (const auto& place : lane_fields) config.*place.field = known >> place.low & place.mask;
    return config;
}

void uc_lane_config_set(const pmd_family& family, const lanes& on, const uc_lane_config& config) {
    uint32_t word = 0;
    for (const auto& place : lane_fields) word |= (config.*place.field & place.mask) << place.low;

    if (on.get(family.lane_status) != held) on.fail(lane_not_held);
    uc_lane_var_write(family, on, uc_size::word, 0, static_cast<uint16_t>(word & family.micro.lane_word_bits));
}

void core_held_check(const pmd_family& family, const lanes& on) {
    if (on.get(family.core_status) != held) on.fail(core_not_held);
}

void uc_lane_stop_set(const pmd_family& family, const lanes& on, bool stop) {
    if (!on.ok()) return;
    if (!stop) return control(family, on, resume, resume_ms);

    int graceful = 0;
    control(family, lanes(on.access(), graceful), stop_gracefully, family.micro.stop_ms);
    if (graceful != 0 && family.micro.can_force_stop && force_stop(family, on.access())) return;
    on.fail(graceful);
}

uint8_t lane_stopped_get(const pmd_family& family, const lanes& on) {
    return static_cast<uint8_t>(uc_lane_var_read(family, on, uc_size::byte, family.micro.stop_variable));
}

void lane_stopped_check(const pmd_family& family, const lanes& on) {
    if (lane_stopped_get(family, on) || (family.micro.held_lane_is_stopped && on.get(family.lane_status))) return;
    on.fail(lane_not_stopped);
}

std::array<uint32_t, 4> eye_margin_get(const pmd_family& family, const lanes& on) {
    const auto byte = [&](int index) {
        return uc_lane_var_read(family, on, uc_size::byte, static_cast<uint16_t>(family.micro.eye_variable + index));
    };
    const auto width = [](uint16_t steps) { return steps * 125U / 64; };
    const auto height = [&](uint16_t steps) -> uint32_t { // signed, in 16 bits
        return static_cast<uint16_t>(static_cast<int8_t>(steps) * static_cast<int>(family.micro.eye_millivolts) / 127);
    };
    return {width(byte(0)), width(byte(1)), height(byte(2)), height(byte(3))};
}

void uc_reset_set(const pmd_family& family, const lanes& on, bool hold) {
    if (hold) {
        on.set({{window::core_clock, 0}, {window::bus_clock, 0}});
        window_reset(family.micro, on);
    } else {
        on.set(
            {{window::bus_clock, 1}, {window::bus_released, 1}, {window::core_clock, 1}, {window::core_released, 1}});
    }
}

void uc_active_wait(const pmd_family& family, const lanes& on) {
    for (uint32_t poll = 0; poll < active_polls && on.ok(); ++poll) {
        if (on.get(family.uc_active)) return;
        if (poll >= hasty_polls) on.wait(1);
    }
    on.fail(micro_not_started);
}

}
