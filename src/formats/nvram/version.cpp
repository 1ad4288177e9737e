#include "formats/nvram/version.h"
#include "formats/text.h"
#include <cstddef>

using namespace formats;

namespace {

constexpr size_t longest_version = 128;

pkg_status as_text(pkg_version_t& version, std::string_view text) {
    text = up_to_nul(text);
    version = {pkg_version_format::text, {text.begin(), text.end()}};
    return text.empty() ? pkg_no_version : pkg_ok;
}

pkg_status as_numbers(pkg_version_t& version, const std::array<uint16_t, 4>& numbers) {
    version = {pkg_version_format::numbers, {bytes_of(numbers).begin(), bytes_of(numbers).end()}};
    return pkg_ok;
}

pkg_status as_listed(pkg_version_t& version, bytes image, uint16_t type) {
    const auto [major, minor, build, patch] = *nvm_get_image_version_bytes(image, type);
    return as_numbers(version, {major, minor, build, patch});
}

std::string_view text_at(bytes image, size_t offset, size_t longest) {
    return up_to_nul(text_in(image).substr(std::min(offset, image.size()), longest));
}

pkg_status secure_firmware_version(bytes image, int kind, pkg_version_t& version) {
    constexpr size_t version_at = 56;
    if (kind != 0) return pkg_no_such_kind;
    if (image.size() < version_at + sizeof(uint32_t)) return pkg_bad_length;
    return as_text(version, dotted_bytes(get<uint32_t>(image, version_at)));
}

pkg_status log_version(bytes log, int kind, pkg_version_t& version) {
    constexpr size_t columns[] = {2, 3, 5};
    if (kind < 0 || kind > 2) return pkg_no_such_kind;

    std::string found;
    if (!pkg_text_column(columns[kind], log, found)) return pkg_no_version;
    as_text(version, found);
    return pkg_ok;
}

pkg_status extended_version(bytes image, uint32_t header, int kind, pkg_version_t& version) {
    constexpr uint64_t numbers_at = 6, name_at = 14, name_size = 32;
    using numbers = std::array<uint16_t, 4>;

    const bytes found =
        kind == 0 ? slice(image, header + numbers_at, sizeof(numbers)) : slice(image, header + name_at, name_size);
    if (found.empty()) return pkg_bad_length;
    return kind == 0 ? as_numbers(version, get<numbers>(found)) : as_text(version, text_in(found));
}

pkg_status firmware_version(bytes image, int kind, pkg_version_t& version) {
    constexpr uint8_t has_extended_header = 0x10;
    // The name has 16 bytes. The last four of them are the member `extended_header`, which is a part of the name if the
    // image has no extended header.
    constexpr size_t name_size = 16;
    if (image.size() < sizeof(fw_image_hdr_t)) return pkg_bad_length;

    const auto header = get<fw_image_hdr_t>(image);
    if (header.flags & has_extended_header) return extended_version(image, header.extended_header, kind, version);
    return kind == 0 ? as_listed(version, image, NVM_TYPE_CFW)
                     : as_text(version, text_at(image, offsetof(fw_image_hdr_t, name), name_size));
}

pkg_status iscsi_version(bytes image, int kind, pkg_version_t& version) {
    constexpr size_t shortest = 16, name_offset_at = 4;
    if (image.size() < shortest) return pkg_bad_length;
    return kind == 0 ? as_listed(version, image, NVM_TYPE_IBOOT)
                     : as_text(version, text_at(image, get<uint32_t>(image, name_offset_at), longest_version));
}

pkg_status setup_menu_version(bytes image, int kind, pkg_version_t& version) {
    constexpr size_t shortest = 19, name_at = 8;
    if (image.size() < shortest) return pkg_bad_length;
    return kind == 0 ? as_listed(version, image, NVM_TYPE_QCM)
                     : as_text(version, std::string(text_at(image, name_at, longest_version)) + ".0");
}

// Returns the PCI data structure of each image in the option ROM. The list ends with the last image, or before the
// first invalid one.
std::vector<rom_pci_data_t> option_rom_images(bytes rom) {
    std::vector<rom_pci_data_t> images;
    for (size_t start = 0;; start += size_t{images.back().blocks} * rom_block) {
        const auto header = get<rom_header_t>(rom, start);
        const auto image = get<rom_pci_data_t>(rom, start + header.pci_data);
        if (header.signature != rom_signature || image.signature != rom_pci_data_signature) return images;
        images.push_back(image);
        if (image.indicator & rom_last_image || image.blocks == 0) return images;
    }
}

std::string dotted_big_endian(bytes numbers) {
    reader in(numbers);
    const uint16_t major = in.be16(), minor = in.be16(), build = in.be16();
    return format("%d.%d.%d.%d", major, minor, build, in.be16());
}

std::string rom_trailer_text(bytes rom, const image_trailer_t& trailer, int kind) {
    const bytes numbers = trailer.version;
    if (kind == 0) return dotted_big_endian(numbers);

    const std::string text = "PXE:" + dotted_big_endian(numbers) + ",EFI:" + dotted_big_endian(numbers.subspan(8));
    for (const rom_pci_data_t& image : option_rom_images(rom)) {
        if (image.code_type == rom_fcode)
            return text + format(",FCODE:%d.%d", image.code_revision >> 8, image.code_revision & 0xFF);
    }
    return text;
}

pkg_status rom_records(bytes rom, pkg_version_t& version) {
    version = {pkg_version_format::rom_records, {}};
    for (const rom_pci_data_t& image : option_rom_images(rom)) {
        const formats::version numbers = rom_revision(image);
        const uint8_t record[rom_record_size] = {image.code_type, numbers[0], numbers[1], numbers[2]};
        append(version.bytes, record);
    }
    return version.bytes.empty() ? pkg_no_version : pkg_ok;
}

pkg_status option_rom_version(bytes rom, int kind, pkg_version_t& version) {
    image_trailer_block_t block;
    if (get_image_trailer(rom, block) == pkg_ok && block.trailer.version_length != 0)
        return as_text(version, rom_trailer_text(rom, block.trailer, kind));

    constexpr size_t shortest = 33, header_size = 35, build_at = 28, minor_at = 29, major_at = 30;
    if (rom.size() < shortest) return pkg_bad_length;
    if (kind == 1) return rom_records(rom, version);
    if (get<uint16_t>(rom) != rom_signature) return pkg_no_magic;

    const bytes header = slice(rom, get<rom_header_t>(rom).version_header, header_size);
    if (header.empty()) return pkg_bad_length;
    return as_numbers(version, {get<uint16_t>(header, major_at), header[minor_at], header[build_at], 0});
}

pkg_status trailer_version(bytes image, int kind, pkg_version_t& version) {
    if (kind != 0) return pkg_no_such_kind;
    image_trailer_block_t block;
    const image_trailer_t& trailer = block.trailer;
    if (get_image_trailer(image, block) != pkg_ok || trailer.version_length == 0) return pkg_no_version;

    const bytes found = version_data(trailer);
    version = {pkg_version_format{trailer.version_format}, {found.begin(), found.end()}};
    return pkg_ok;
}

using version_reader = pkg_status (*)(bytes image, int kind, pkg_version_t& version);

// Some items have two versions: kind 0 is the main version, and kind 1 is another version or a text. Returns the
// function that reads both from such an item, or null for all other items.
version_reader two_kinds_reader(uint16_t type, uint16_t flags) {
    if (is_processor_image(type) || type == NVM_TYPE_MWDATA || type == NVM_TYPE_CHDMPFW) return firmware_version;
    if (type == NVM_TYPE_QBA) return option_rom_version;
    if (flags & nvm_attr_trailer) return nullptr;
    if (type == NVM_TYPE_IBOOT) return iscsi_version;
    return type == NVM_TYPE_QCM ? setup_menu_version : nullptr;
}

std::string numbers_text(bytes numbers) {
    std::string text;
    for (reader in(numbers); in.left() >= 2;) text += format("%s%u", text.empty() ? "" : ".", in.get<uint16_t>());
    return text;
}

std::string code_type_name(uint8_t type) {
    if (type == rom_legacy_code) return "PXE";
    if (type == rom_fcode) return "FCODE";
    return type == rom_efi_code ? "EFI" : std::to_string(type);
}

std::string rom_records_text(bytes records) {
    std::string text;
    for (reader in(records); in.left() >= rom_record_size;) {
        const bytes record = in.take(rom_record_size);
        const std::string name = code_type_name(record[0]);
        text += format("%s%s:%u.%u.%u.0", text.empty() ? "" : ", ", name.c_str(), record[1], record[2], record[3]);
    }
    return text;
}

}

pkg_status get_image_trailer(bytes image, image_trailer_block_t& block) {
    if (image.size() < sizeof block.trailer) return pkg_bad_length;
    const auto trailer = get<image_trailer_t>(image.last(sizeof block.trailer));
    if (trailer.magic != image_trailer_magic) return pkg_no_magic;
    if (trailer.block_length < sizeof trailer || trailer.block_length > image.size()) return pkg_bad_length;

    block = {};
    const bytes kept = image.last(std::min<size_t>(trailer.block_length, sizeof block));
    std::copy(kept.begin(), kept.end(), bytes_of(block).last(kept.size()).begin());
    return pkg_ok;
}

pkg_status pkg_get_item_version(uint16_t type, bytes image, int kind, uint16_t flags, pkg_version_t& version) {
    version = {};
    if (type == NVM_TYPE_SRT || type == NVM_TYPE_CRT) return secure_firmware_version(image, kind, version);
    if (type == NVM_TYPE_PKG_LOG) return log_version(image, kind, version);

    const version_reader read = two_kinds_reader(type, flags);
    if (!read) return trailer_version(image, kind, version);
    return kind == 0 || kind == 1 ? read(image, kind, version) : pkg_no_such_kind;
}

pkg_status pkg_get_item_version_string(uint16_t type, bytes image, int kind, uint16_t flags, std::string& text) {
    pkg_version_t version;
    if (const pkg_status status = pkg_get_item_version(type, image, kind, flags, version)) return status;

    if (version.format == pkg_version_format::rom_records && version.bytes.size() > longest_version) return pkg_no_room;
    version.bytes.resize(std::min(version.bytes.size(), longest_version));
    text = pkg_format_version(version.bytes, version.format);
    return pkg_ok;
}

std::string pkg_format_version(bytes version, pkg_version_format format) {
    switch (format) {
    case pkg_version_format::text: return printable(text_in(version));
    case pkg_version_format::numbers: return numbers_text(version);
    case pkg_version_format::hex: return "0x" + hex_text(text_in(version));
    case pkg_version_format::rom_records: return rom_records_text(version);
    }
    return "??" + hex_text(text_in(version));
}

bool pkg_text_column(size_t column, bytes text, std::string& found) {
    constexpr size_t longest = 255;
    while (!text.empty() && (text.back() == 0 || text.back() == 0xFF)) text = text.first(text.size() - 1);

    bool any = false;
    for (const std::string_view line : split(text_in(text), '\n')) {
        const std::vector<std::string_view> columns = split(line, '\t');
        if (column >= columns.size()) continue;
        found = columns[column].substr(0, longest);
        any = true;
    }
    return any;
}
