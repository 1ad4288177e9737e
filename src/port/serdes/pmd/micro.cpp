/*
 * Talks to the microcontroller of a PMD in two ways: by commands, which go through a command and a
 * data register, and by variables in its RAM. A command is sent only after a wait for the previous
 * one, and a second wait tells whether it succeeded. Variables are addressed by a byte offset in
 * the block of the core or of a lane, and the family's micro_generation does the access itself.
 * Configuration words are written after a check that the datapath is held in reset.
 */
#include "port/serdes/pmd/micro.h"

namespace serdes {

namespace {

constexpr uint16_t ready = 0x80, failed = 0x40; // bits of the command register
constexpr uint32_t ready_polls = 100;
constexpr uint32_t held = 7; // the status of a datapath that is held in reset
constexpr uint32_t resume_ms = 50;

enum : uint8_t { stop_gracefully, stop_at_once, resume };

// Turns an offset into a RAM address. A word needs an even offset, so in a block of 0x130 bytes
// the last word is at 0x12E.
uint16_t variable(const lanes& on, uint32_t block, uint16_t block_bytes, uc_size size, uint16_t offset) {
    if (offset >= block_bytes || (size == uc_size::word && offset % 2 != 0)) on.fail(bad_variable);
    return static_cast<uint16_t>(block + offset);
}

uint16_t core_variable(const micro_family& micro, const lanes& on, uc_size size, uint16_t offset) {
    return variable(on, micro.core_variables, micro.core_bytes, size, offset);
}

uint16_t lane_variable(const micro_family& micro, const lanes& on, uc_size size, uint16_t offset) {
    // The blocks of the lanes follow one another: with 0x130 bytes per lane, lane 2 begins 0x260
    // bytes after lane 0.
    const uint32_t block = micro.lane_variables + uint32_t{micro.lane_bytes} * phyhub_lane_index(on.access());
    return variable(on, block, micro.lane_bytes, size, offset);
}

void control(const pmd_family& family, const lanes& on, uint8_t what, uint32_t timeout_ms) {
    uc_cmd_send(family, on, uc_cmd_control, what);
    uc_ready_wait(family, on, timeout_ms);
}

int force_stop(const pmd_family& family, const phyhub_access_t& access) {
    int status = 0;
    // A status of its own lets the forced stop run and be judged apart from the graceful stop that
    // failed before it. If the low seven bits of the stop variable show that the lane has stopped
    // meanwhile, no command is sent.
    const lanes on(access, status);
    if ((lane_stopped_get(family, on) & 0x7F) == 0) control(family, on, stop_at_once, family.micro.stop_ms);
    return status;
}

}

void uc_ready_wait(const pmd_family& family, const lanes& on, uint32_t timeout_ms) {
    const micro_family& micro = family.micro;
    for (uint32_t poll = 0; poll < ready_polls && on.ok(); ++poll) {
        const uint32_t state = on.get(micro.command) & (ready | failed);
        if (state == ready) return;
        // Both bits together mean that the command has ended with an error. The failed bit is
        // cleared here, or the wait before the next command would report the old error again.
        if (state == (ready | failed)) {
            on.set({{micro.command, ready}, {micro.data, 0}});
            return on.fail(command_failed);
        }
        // Polls 0 to 10 follow each other at once; the other 89 pause for 10 * timeout_ms each,
        // 890 * timeout_ms in all.
        if (poll >= hasty_polls) on.wait(10 * timeout_ms);
    }
    on.modify(micro.command, ready, ready); // abandon the command, so that the next one can be sent
    on.fail(micro.not_ready);
}

void uc_cmd_send(const pmd_family& family, const lanes& on, uint8_t command, uint8_t supplement,
                 std::optional<uint16_t> data) {
    uc_ready_wait(family, on, 1);
    // The data must be in place before the command register is written, since that write starts
    // the command. It also clears the ready bit, so that a later wait doesn't take the old state
    // for the end of this command.
    if (data) on.set(family.micro.data, *data);
    // The supplement goes into the high byte: uc_cmd_control with resume is 0x0201.
    on.set(family.micro.command, uint32_t{supplement} << 8 | command);
}

uint16_t uc_core_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset) {
    return family.micro.generation.ram_read(on, size, core_variable(family.micro, on, size, offset));
}

uint16_t uc_lane_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset) {
    return family.micro.generation.ram_read(on, size, lane_variable(family.micro, on, size, offset));
}

void uc_core_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value) {
    family.micro.generation.ram_write(on, size, core_variable(family.micro, on, size, offset), value);
}

void uc_lane_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value) {
    family.micro.generation.ram_write(on, size, lane_variable(family.micro, on, size, offset), value);
}

uc_core_config uc_core_config_get(const pmd_family& family, const lanes& on) {
    return family.micro.generation.core_config_of(family.micro, uc_core_var_read(family, on, uc_size::word, 0));
}

void uc_core_config_set(const pmd_family& family, const lanes& on, const uc_core_config& config) {
    const uint32_t word = family.micro.generation.core_word_of(family.micro, config);
    core_held_check(family, on);
    uc_core_var_write(family, on, uc_size::word, 0, static_cast<uint16_t>(word & family.micro.core_word_bits));
}

uc_lane_config uc_lane_config_get(const pmd_family& family, const lanes& on) {
    uc_lane_config config = {.word = uc_lane_var_read(family, on, uc_size::word, 0)};
    // The fields see only the bits that the family may write, whereas config.word keeps the others
    // too.
    const uint32_t known = config.word & family.micro.lane_word_bits;
    for (const auto& place : family.micro.generation.lane_fields) config.*place.field = known >> place.low & place.mask;
    return config;
}

void uc_lane_config_set(const pmd_family& family, const lanes& on, const uc_lane_config& config) {
    // The word is built anew from the fields: a bit that no entry of lane_fields covers is written
    // as 0, whatever uc_lane_config_get read there. An entry with low 4 and mask 3 turns a value
    // of 2 into 0x20.
    uint32_t word = 0;
    for (const auto& place : family.micro.generation.lane_fields)
        word |= (config.*place.field & place.mask) << place.low;

    if (on.get(family.lane_status) != held) on.fail(lane_not_held);
    uc_lane_var_write(family, on, uc_size::word, 0, static_cast<uint16_t>(word & family.micro.lane_word_bits));
}

void core_held_check(const pmd_family& family, const lanes& on) {
    if (on.get(family.core_status) != held) on.fail(core_not_held);
}

void uc_lane_stop_set(const pmd_family& family, const lanes& on, bool stop) {
    if (!on.ok()) return;
    if (!stop) return control(family, on, resume, resume_ms);

    // The graceful stop gets its own status, so that its failure doesn't reach the caller if the
    // forced stop then succeeds. If both fail, their codes are ORed, and the result may match no
    // single pmd_error.
    int graceful = 0;
    control(family, lanes(on.access(), graceful), stop_gracefully, family.micro.stop_ms);
    if (graceful == 0 || !family.micro.can_force_stop) return on.fail(graceful);
    if (const int forced = force_stop(family, on.access())) on.fail(graceful | forced);
}

uint8_t lane_stopped_get(const pmd_family& family, const lanes& on) {
    return static_cast<uint8_t>(uc_lane_var_read(family, on, uc_size::byte, family.micro.stop_variable));
}

void lane_stopped_check(const pmd_family& family, const lanes& on) {
    // Any bit of the stop variable counts here, also bit 7, which force_stop ignores. In some
    // families a lane with a nonzero datapath status counts as stopped too.
    if (lane_stopped_get(family, on) || (family.micro.held_lane_is_stopped && on.get(family.lane_status))) return;
    on.fail(lane_not_stopped);
}

std::array<uint32_t, 4> eye_margin_get(const pmd_family& family, const lanes& on) {
    const auto byte = [&](int index) {
        return uc_lane_var_read(family, on, uc_size::byte, static_cast<uint16_t>(family.micro.eye_variable + index));
    };
    // Scales the steps by 125/64 and rounds down: 64 steps give 125, and 16 steps give 31.
    const auto width = [](uint16_t steps) { return steps * 125U / 64; };
    const auto height = [&](uint16_t steps) {
        return family.micro.generation.eye_height(family.micro, on, static_cast<uint8_t>(steps));
    };
    return {width(byte(0)), width(byte(1)), height(byte(2)), height(byte(3))};
}

void uc_reset_set(const pmd_family& family, const lanes& on, bool hold) {
    family.micro.generation.reset_set(family.micro, on, hold);
}

}
