// Loads the microcode into the microcontroller of a PMD, and checks that it has arrived undamaged.
#include "formats/bytes.h"
#include "port/serdes/pmd/micro.h"
#include "shell/embedded/archive.h"

namespace serdes {

namespace {

constexpr uint32_t crc_ms = 200;

// The header of a microcode file holds the version, and then the length and the CRC, in an order that depends on the
// family.
enum class header { length_first, crc_first };

// Returns the microcode file that is embedded in the program under this name. If the file is missing or too short, the
// image is empty, and the check of its CRC fails.
microcode embedded_image(std::string_view name, header order = header::length_first) {
    const auto file = std::ranges::find(shell::microcode_files, name, &shell::embedded::name);
    if (file == shell::microcode_files.end()) return {};

    formats::reader input(formats::bytes_in(file->text));
    auto [version, length, crc, unused] = input.get<std::array<uint32_t, 4>>();
    if (order == header::crc_first) std::swap(length, crc);
    return {static_cast<uint16_t>(version), static_cast<uint16_t>(crc), input.take(length)};
}

}

const microcode& qsce_microcode() {
    static const microcode image = embedded_image("qsce.bin", header::crc_first);
    return image;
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

    family.micro.generation.load(family.micro, on, image);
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

uint32_t ucode_word(std::span<const uint8_t> image, size_t index) {
    const auto byte = [image](size_t at) { return at < image.size() ? uint32_t{image[at]} : 0; };
    return byte(2 * index) | byte(2 * index + 1) << 8;
}

}
