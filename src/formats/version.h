// The version of an item of the NVRAM: each kind of image keeps it in a place of its own.
#pragma once
#include "formats/package.h"
#include <array>

enum class pkg_version_format : uint8_t { text, numbers, hex, rom_records };

// The last bytes of a firmware or option-ROM image.
struct image_trailer_t {
    uint16_t unused_0;
    pkg_version_format version_format;
    uint8_t version_length; // may claim more than there is
    uint8_t version[16];
    uint16_t unused_1, block_length; // with the bytes before it that belong to it
    uint32_t magic, unused_2;

    formats::bytes version_bytes() const { return {version, std::min<size_t>(version_length, sizeof version)}; }
};
inline constexpr uint32_t image_trailer_magic = 0x726C7254; // "Trlr"

struct image_trailer_block_t {
    std::array<uint8_t, 256> before; // right-aligned
    image_trailer_t trailer;
};
pkg_status get_image_trailer(formats::bytes image, image_trailer_block_t& block);

struct pkg_version_t {
    pkg_version_format format = pkg_version_format::text;
    std::vector<uint8_t> bytes;
};

// KIND 0 is the main version, 1 and 2 are further forms. FLAGS are the attributes of the item's directory entry.
pkg_status pkg_get_item_version(uint16_t type, formats::bytes image, int kind, uint16_t flags, pkg_version_t& version);
pkg_status pkg_get_item_version_string(uint16_t type, formats::bytes image, int kind, uint16_t flags,
                                       std::string& text);
std::string pkg_format_version(formats::bytes version, pkg_version_format format);

// Of the last line that has this column, counted from 0; tabs stand between them. False: no line has it.
bool pkg_text_column(size_t column, formats::bytes text, std::string& found);

namespace formats {

// What an image of an option ROM tells of itself.
struct pci_data_structure {
    uint32_t signature;
    uint16_t vendor_id, device_id, unused_0, length;
    uint8_t revision, class_code[3];
    uint16_t image_length, code_revision; // the length in units of 512 bytes
    uint8_t code_type, indicator;
    uint16_t unused_1;
};
std::vector<pci_data_structure> option_rom_images(bytes rom); // up to the last, or the first that is none

}
