// The versions of an item as a package's readers ask for them: of a whole image, in several kinds and forms.
// Those that the listings show are in image.h.
#pragma once
#include "formats/nvram/image.h"
#include "formats/nvram/package.h"

enum class pkg_version_format : uint8_t { text, numbers, hex, rom_records };
inline constexpr size_t rom_record_size = 8; // an image's code type, then three numbers

// The trailer of an image, with the bytes before it that belong to it.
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
