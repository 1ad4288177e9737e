// VPD as people write it: the file that describes a whole item, and the patch that changes some of its keywords.
//
//     [REVISION = 1]
//     [REGION = VPD-R, 200]
//     PRODUCT NAME = Text, "Two ports"
//     YB = Binary, "01 ff"
#pragma once
#include "formats/nvram/vpd.h"

namespace formats {

struct vpd_description {
    uint32_t revision = 0;
    size_t size = 0; // as declared
    vpd_table_t table;

    size_t required_size() const; // as a file counts it: with the revision word, without the resources' headers
};

// False, or empty: see the complaints. The last one does both steps.
bool read_vpd_text(vpd_description& vpd, std::string_view text, std::string& complaints);
std::vector<uint8_t> vpd_image_of(const vpd_description& vpd, std::string& complaints);
std::vector<uint8_t> vpd_text_to_image(std::string_view text, std::string& complaints);

std::string vpd_table_to_text(const vpd_table_t& table); // without the writable fields, for which a file has no place

// Lines such as R.SN = "ABC"; keywords that the table lacks are passed over. False: a value is too long.
bool patch_vpd_table(vpd_table_t& table, std::string_view patch);

}
