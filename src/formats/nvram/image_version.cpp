// Finds the version of an image. Depending on the kind of image, the version is in its header, in its trailer, or in
// the headers of an option ROM.
#include "formats/bits.h"
#include "formats/nvram/image.h"
#include "formats/nvram/package.h"
#include "formats/nvram/version.h"
#include "formats/text.h"

using formats::bytes, formats::get, formats::item_reader, formats::version_data;

namespace {

constexpr size_t header_size = 96, four_numbers = 4 * sizeof(uint16_t);
// Begins a second version, below the first one in the list of items.
constexpr char second_line[] = "\n                                             ";

template <class Plain> bool read_into(const item_reader& read, uint32_t offset, Plain& value) {
    return read(offset, formats::bytes_of(value));
}

std::string dotted(unsigned major, unsigned minor, unsigned build, unsigned patch) {
    return format("%2u.%2u.%2u.%2u", major, minor, build, patch);
}

// Returns the text for a version in the format `rom_records`: with three numbers for each image, and without a name for
// FCODE. pkg_format_version() prints the same data in another way.
std::string records(bytes data) {
    std::string text;
    for (formats::reader in(data); in.left() >= rom_record_size;) {
        const bytes record = in.take(rom_record_size);
        if (!text.empty()) text += ", ";
        text += record[0] == rom_legacy_code ? "PXE" : record[0] == rom_efi_code ? "EFI" : std::to_string(record[0]);
        text += ":" + std::to_string(record[1]) + "." + std::to_string(record[2]) + "." + std::to_string(record[3]);
    }
    return text;
}

std::string big_endian_numbers(formats::reader& in) {
    const uint16_t parts[] = {in.be16(), in.be16(), in.be16(), in.be16()};
    return dotted(parts[0], parts[1], parts[2], parts[3]);
}

const char* legacy_kind(const rom_pci_data_t& pci) {
    constexpr uint8_t pci_3_0 = 3;
    if (pci.revision != pci_3_0) return " LEGACY QBA";
    return pci.clp_entry != 0 ? " PCI30_CLP QBA" : " PCI30 QBA";
}

std::string rom_chain_version(const item_reader& read) {
    constexpr int most_images = 3;

    std::string legacy, efi;
    uint32_t start = 0;
    for (int image = 0; image < most_images; ++image) {
        rom_header_t header;
        rom_pci_data_t pci;
        if (!read_into(read, start, header) || header.signature != rom_signature) break;
        if (!read_into(read, start + header.pci_data, pci)) break;

        const std::string revision = formats::version_text(formats::rom_revision(pci));
        if (pci.code_type == rom_legacy_code)
            legacy += (legacy.empty() ? "" : second_line) + revision + legacy_kind(pci);
        if (pci.code_type == rom_efi_code) efi = revision + " EFI";
        if (pci.indicator & rom_last_image || pci.blocks == 0) break;
        start += pci.blocks * rom_block;
    }
    if (legacy.empty()) return efi.empty() ? formats::version_text({}) : efi;
    return efi.empty() ? legacy : legacy + second_line + efi;
}

std::optional<std::string> iscsi_version(const item_reader& read) {
    constexpr uint32_t protocols_at = 12;
    constexpr uint16_t both = 0xC0B0, ipv6 = 0x86DD;

    uint8_t header[header_size];
    if (!read(0, header)) return {};
    const auto protocols = get<uint16_t>(header, protocols_at);
    return formats::version_text(*nvm_get_image_version_bytes(header, NVM_TYPE_IBOOT)) +
           (protocols == both   ? " IPV4_IPV6"
            : protocols == ipv6 ? " IPV6"
                                : " IPV4");
}

}

std::optional<formats::version> nvm_get_image_version_bytes(bytes header, uint16_t type) {
    const auto at = [&](size_t offset) { return get<uint8_t>(header, offset); };
    if (formats::is_processor_image(type) || type == NVM_TYPE_CHDMPFW) return {{at(27), at(26), at(25), at(24)}};

    switch (type) {
    case NVM_TYPE_QBA: return {{at(30), at(29), at(28), 0}};
    case NVM_TYPE_QCM: return {{at(16), at(17), at(18), 0}};
    case NVM_TYPE_IBOOT: return {{at(9), at(10), at(11), 0}};
    case NVM_TYPE_SRT:
    case NVM_TYPE_CRT: return {{at(59), at(58), at(57), at(56)}};
    default: return {};
    }
}

formats::version nvm_get_image_version(bytes file, uint16_t type) {
    const auto magic = get<uint32_t>(file);
    if (magic != pkg_magic)
        return type == NVM_TYPE_QBA && magic != append_header_magic ? formats::compared_version(file, type)
                                                                    : formats::version{};

    formats::version found{};
    std::vector<pkg_manifest_item_t> items;
    if (pkg_get_items(file, items) != pkg_ok) return found;
    for (const pkg_manifest_item_t& item : items) {
        if (item.entry.type == type) found = formats::compared_version(formats::item_data(file, item), type);
    }
    return found;
}

std::string nvm_format_trailer_version(const image_trailer_t& trailer) {
    if (trailer.magic != image_trailer_magic) return {};

    const bytes data = version_data(trailer);
    const pkg_version_format form{trailer.version_format};
    return form == pkg_version_format::rom_records ? records(data) : pkg_format_version(data, form);
}

std::string nvm_format_rom_trailer_version(const image_trailer_t& trailer) {
    if (trailer.magic != image_trailer_magic) return {};

    formats::reader in(version_data(trailer));
    if (pkg_version_format{trailer.version_format} != pkg_version_format::hex || in.left() < four_numbers)
        return "??" + formats::hex_text(formats::text_in(version_data(trailer)));

    const std::string legacy = big_endian_numbers(in);
    return in.left() < four_numbers ? legacy : legacy + second_line + big_endian_numbers(in) + " EFI";
}

bool nvm_version_text_valid(std::string_view text) { return !text.empty() && text != "??"; }

namespace formats {

std::string version_text(const version& numbers) { return dotted(numbers[0], numbers[1], numbers[2], numbers[3]); }

// The 16 bits of code_revision are, from the highest: four bits of the major number, four of the minor number, the
// major number's fifth bit, and seven bits of the build number.
version rom_revision(const rom_pci_data_t& image) {
    const auto bits = [&](uint16_t low, uint8_t width) { return get(image.code_revision, field{low, width}); };
    return {static_cast<uint8_t>(bits(7, 1) << 4 | bits(12, 4)), static_cast<uint8_t>(bits(8, 4)),
            static_cast<uint8_t>(bits(0, 7)), 0};
}

bytes version_data(const image_trailer_t& trailer) {
    return bytes(trailer.version).first(std::min<size_t>(trailer.version_length, sizeof trailer.version));
}

bool version_is_compared(uint16_t type) {
    return is_processor_image(type) || type == NVM_TYPE_QBA || type == NVM_TYPE_QCM || type == NVM_TYPE_IBOOT;
}

// For an option ROM, returns all four numbers of the version. nvm_get_image_version_bytes() returns only three of them.
version compared_version(bytes image, uint16_t type) {
    constexpr uint32_t rom_version_at = 28;
    if (type != NVM_TYPE_QBA) return version_is_compared(type) ? *nvm_get_image_version_bytes(image, type) : version{};

    auto numbers = get<version>(image, get<rom_header_t>(image).version_header + rom_version_at);
    std::ranges::reverse(numbers);
    return numbers;
}

item_reader reader_of(bytes image) {
    return [image](uint32_t offset, std::span<uint8_t> data) {
        const bytes rest = image.subspan(std::min<size_t>(offset, image.size()));
        std::fill(std::copy_n(rest.begin(), std::min(rest.size(), data.size()), data.begin()), data.end(), 0);
        return true;
    };
}

std::optional<version> read_version(uint16_t type, const item_reader& read) {
    if (!nvm_get_image_version_bytes({}, type)) return version{};

    uint8_t header[header_size];
    if (!read(0, header)) return {};
    if (type == NVM_TYPE_QBA && !read(get<rom_header_t>(header).version_header, header)) return {};
    return nvm_get_image_version_bytes(header, type);
}

image_trailer_t read_trailer(uint32_t data_length, const item_reader& read) {
    image_trailer_t trailer;
    constexpr uint32_t size = sizeof trailer;
    const bool found = data_length >= size && read_into(read, data_length - size, trailer);
    return found && trailer.magic == image_trailer_magic ? trailer : image_trailer_t{};
}

std::optional<std::string> listed_version(const nvm_dir_entry_t& entry, const item_reader& read) {
    const bool has_trailer = entry.attr & nvm_attr_trailer || entry.type == NVM_TYPE_SBI;
    const image_trailer_t trailer = has_trailer ? read_trailer(entry.data_length, read) : image_trailer_t{};
    const std::string text = nvm_format_trailer_version(trailer);

    switch (entry.type) {
    case NVM_TYPE_IBOOT: return iscsi_version(read);
    case NVM_TYPE_SBI: return text;
    case NVM_TYPE_QCM:
        if (has_trailer) return text;
        break;
    case NVM_TYPE_QBA: {
        const std::string rom = nvm_format_rom_trailer_version(trailer);
        return nvm_version_text_valid(rom) ? rom : rom_chain_version(read);
    }
    case NVM_TYPE_AVS:
    case NVM_TYPE_PCIE:
    case NVM_TYPE_QSCF:
    case NVM_TYPE_EXT_PHY:
        if (!text.empty()) return text;
    }
    const std::optional<version> numbers = read_version(entry.type, read);
    return numbers ? std::optional(version_text(*numbers)) : std::nullopt;
}

}
