// The microcode's way into a microcontroller, and the checks that it arrived.
#include "formats/bytes.h"
#include "port/serdes/pmd/micro.h"
#include "port/serdes/pmd/window.h"
#include "shell/archive.h"

namespace serdes {

namespace {

constexpr uint32_t clear_polls = 101, clear_poll_us = 2500, crc_ms = 200;

// A file that is missing or cut short gives an empty image, which no CRC check passes.
microcode embedded_image(std::string_view name) {
    const auto file = std::ranges::find(shell::microcode_files, name, &shell::embedded::name);
    if (file == shell::microcode_files.end()) return {};

    formats::reader input(formats::bytes_in(file->text));
    const auto [version, length, crc, unused] = input.get<std::array<uint32_t, 4>>();
    return {static_cast<uint16_t>(version), static_cast<uint16_t>(crc), input.take(length)};
}

// The RAM takes whole dwords: zeros fill the last one.
size_t words_in(formats::bytes image) { return (image.size() + 3) / 4 * 2; }

uint32_t word_of(formats::bytes image, size_t index) {
    const auto byte = [image](size_t at) { return at < image.size() ? uint32_t{image[at]} : 0; };
    return byte(2 * index) | byte(2 * index + 1) << 8;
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

}

const microcode& qscf_microcode() {
    static const microcode image = embedded_image("qscf.bin");
    return image;
}

const microcode& kavrel16_microcode() {
    static const microcode image = embedded_image("kavrel16.bin");
    return image;
}

void ucode_load(const pmd_family& family, const lanes& on, std::span<const uint8_t> image) {
    if (image.size() > family.micro.program_bytes) return on.fail(image_too_long);

    bus_restart(on);
    for (uint32_t ram = 1; ram <= family.micro.rams_to_clear; ++ram) {
        on.set(window::clear, ram);
        cleared_wait(on);
    }
    on.set({{window::clear, 0},
            {window::write_advances, 1},
            {window::write_size, window::words},
            {window::write_high, 0},
            {window::write_low, 0}});
    for (size_t i = 0; i < words_in(image); ++i) on.set(window::write_data, word_of(image, i));
    on.set({{window::write_size, window::dwords}, {window::core_clock, 1}});
}

void ucode_load_verify(const pmd_family& family, const lanes& on, std::span<const uint8_t> image) {
    if (image.size() > family.micro.program_bytes) return on.fail(image_too_long);

    on.set({{window::read_advances, 1},
            {window::read_size, window::words},
            {window::read_high, 0},
            {window::read_low, 0}});
    for (size_t i = 0; i < words_in(image) && on.ok(); ++i) {
        if (on.get(window::read_data) != word_of(image, i)) on.fail(image_mismatch);
    }
    on.set(window::read_size, window::dwords);
}

void ucode_crc_start(const pmd_family& family, const lanes& on, const microcode& image) {
    uc_cmd_send(family, on, uc_cmd_crc, 0, static_cast<uint16_t>(image.bytes.size()));
}

void ucode_crc_finish(const pmd_family& family, const lanes& on, const microcode& image, uint32_t timeout_ms) {
    uc_ready_wait(family, on, timeout_ms);
    if (on.get(family.micro.data) != image.crc) on.fail(crc_mismatch);
}

void ucode_crc_verify(const pmd_family& family, const lanes& on, const microcode& image) {
    ucode_crc_start(family, on, image);
    ucode_crc_finish(family, on, image, crc_ms);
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

}
