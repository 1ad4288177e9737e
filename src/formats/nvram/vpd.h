// Reads and writes vital product data (VPD): the product name, the serial number and other keywords of the board. The
// board stores them as PCI resources, with a checksum. Some boards have an NVRAM item for them, and others a block at a
// fixed place.
#pragma once
#include "formats/bytes.h"
#include <string>

// The NVRAM item begins with a revision number of 32 bits. The resources follow.

inline constexpr uint32_t vpd_revision = 1;
inline constexpr size_t vpd_header_size = 3; // the header of a resource, and also that of a keyword
inline constexpr size_t vpd_longest_value = 240;

struct vpd_tag_t {
    std::string name, data;
};
struct vpd_table_t {
    std::string identifier;
    std::vector<vpd_tag_t> tags; // without the keyword RV, which contains the checksum
    // The resource that the board's owner may write, as it is stored. Empty if there is none.
    std::vector<uint8_t> writable;

    vpd_tag_t* find(std::string_view name); // returns null if there is no such keyword
};

int vpd_check_field_name(std::string& name); // converts NAME to upper case; returns 0, or 1 if the name is invalid

size_t calc_vpd_info_total_length(const vpd_table_t& table);
// Returns the item. SIZE is the size of the resources. If the table doesn't fit into SIZE, or leaves too much of it
// unused, returns an empty vector and adds an error message to COMPLAINTS.
std::vector<uint8_t> create_vpd_image(const vpd_table_t& table, size_t size, uint32_t revision,
                                      std::string& complaints);

// Boards without the NVRAM item store their VPD in this block, which has a fixed offset in the NVRAM.

inline constexpr uint32_t vpd_block_offset = 1344, vpd_block_size = 256;

struct vpd_info_t {
    std::string product_name, part_number, ec_number, serial_number, manufacturing_id, asset_tag, v0, v1;
};

// Reads the fixed block. Returns false if the block is damaged. Then INFO may contain default values. They may be
// printed, but must not be written to a board. An erased block isn't damaged: all fields are empty.
bool dg_parse_vpd(vpd_info_t& info, formats::bytes block, std::string& complaints);
// Returns the complete block, or an empty vector if the fields don't fit.
std::vector<uint8_t> dg_vpd_build_image(const vpd_info_t& info);
void dg_vpd_default_fields(vpd_info_t& info, uint32_t mask); // bit 0 of MASK is the first field

namespace formats {

struct vpd_field {
    const char *name, *title;
    std::string vpd_info_t::*member;
    size_t longest;
    bool stored; // whether the fixed block contains this field
};
const vpd_field* find_vpd_field(std::string_view name); // returns null if the field doesn't exist

bool read_vpd_item(vpd_table_t& table, bytes item, std::string& complaints);

// RESOURCES is what the board's PCI capability for VPD returns. The first function returns where the read-only resource
// ends, or 0 if there is none. The second one returns the version of the adapter's family from this resource.
size_t vpd_read_only_end(bytes resources);
std::string vpd_family_version(bytes resources);

std::string_view without_version_prefix(std::string_view version);

}
