// Reads the version of an item of the NVRAM from the item's data. Some items have more than one version, for example a
// number and a name. The versions that the tool prints in its list of items are in image.h.
#pragma once
#include "formats/nvram/image.h"
#include "formats/nvram/package.h"

enum class pkg_version_format : uint8_t { text, numbers, hex, rom_records };
// The size of one record in the format `rom_records`. Each record describes one image of an option ROM: one byte for
// the image's code type, three bytes for its version, and four unused bytes.
inline constexpr size_t rom_record_size = 8;

// The trailer of an image, and the bytes before it that belong to it.
struct image_trailer_block_t {
    std::array<uint8_t, 256> before; // if there are fewer than 256, the array begins with zeros
    image_trailer_t trailer;
};
pkg_status get_image_trailer(formats::bytes image, image_trailer_block_t& block);

struct pkg_version_t {
    pkg_version_format format = pkg_version_format::text;
    std::vector<uint8_t> bytes;
};

// The first two functions read one version of an item from its data. KIND chooses which: 0 is the main version, and 1
// and 2 are further versions or texts, which only some items have. FLAGS are the attributes of the item in the
// directory.
pkg_status pkg_get_item_version(uint16_t type, formats::bytes image, int kind, uint16_t flags, pkg_version_t& version);
pkg_status pkg_get_item_version_string(uint16_t type, formats::bytes image, int kind, uint16_t flags,
                                       std::string& text);
std::string pkg_format_version(formats::bytes version, pkg_version_format format);

// Finds a column in a text whose columns are separated by tabs. Columns are counted from 0. If several lines have this
// column, FOUND becomes the text of the last one. Returns false if no line has it.
bool pkg_text_column(size_t column, formats::bytes text, std::string& found);
