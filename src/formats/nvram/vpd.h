// Vital product data: PCI resources (a name, keywords, a checksum) as an item of the NVRAM or as its fixed block.
#pragma once
#include "formats/bytes.h"
#include <string>

// The item: a revision word, then the resources.

inline constexpr uint32_t vpd_revision = 1;
inline constexpr size_t vpd_header_size = 3; // of a resource and of a keyword
inline constexpr size_t vpd_longest_value = 240;

struct vpd_tag_t {
    std::string name, data;
};
struct vpd_table_t {
    std::string identifier;
    std::vector<vpd_tag_t> tags;   // without the checksum's
    std::vector<uint8_t> writable; // the resource that belongs to the board's owner, as it stands; empty: there is none

    vpd_tag_t* find(std::string_view name); // null: there is none
};

int vpd_check_field_name(std::string& name); // makes it upper case; 0: valid

size_t calc_vpd_info_total_length(const vpd_table_t& table);
// SIZE is that of the resources. Empty, with the reason in COMPLAINTS, when the table is too large or too small for it.
std::vector<uint8_t> create_vpd_image(const vpd_table_t& table, size_t size, uint32_t revision,
                                      std::string& complaints);

// The fixed block, of boards without the item.

inline constexpr uint32_t vpd_block_offset = 1344, vpd_block_size = 256;

struct vpd_info_t {
    std::string product_name, part_number, ec_number, serial_number, manufacturing_id, asset_tag, v0, v1;
};

// False: the block is damaged, and defaults may stand in the fields. They may be shown, but belong on no board.
// An erased block isn't damaged: its fields are empty.
bool dg_parse_vpd(vpd_info_t& info, formats::bytes block, std::string& complaints);
std::vector<uint8_t> dg_vpd_build_image(const vpd_info_t& info); // the whole block; empty: the fields don't fit
void dg_vpd_default_fields(vpd_info_t& info, uint32_t mask);     // bit 0: the first field

namespace formats {

struct vpd_field {
    const char *name, *title;
    std::string vpd_info_t::*member;
    size_t longest;
    bool stored; // the block has a place for it
};
const vpd_field* find_vpd_field(std::string_view name); // null: the block doesn't know it

bool read_vpd_item(vpd_table_t& table, bytes item, std::string& complaints);

// Of resources as the PCI capability gives them: where their read-only area ends (0: there is none), and the version
// of the adapter's family in it.
size_t vpd_read_only_end(bytes resources);
std::string vpd_family_version(bytes resources);

std::string_view without_version_prefix(std::string_view version);

}
