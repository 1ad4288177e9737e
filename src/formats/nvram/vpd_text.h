// VPD as people write it: the file that describes a whole item, and the patch that changes some of its keywords.
//
//     [REVISION = 1]
//     [REGION = VPD-R, 200]
//     PRODUCT NAME = Text, "Two ports"
//     YB = Binary, "01 ff"
#pragma once
#include "formats/nvram/vpd.h"

namespace formats {

std::vector<uint8_t> vpd_text_to_image(std::string_view text, std::string& complaints); // empty: see the complaints
std::string vpd_table_to_text(const vpd_table_t& table, size_t size);                   // for an area of SIZE bytes

// Lines such as R.SN = "ABC"; keywords that the table lacks are passed over. False: a value is too long.
bool patch_vpd_table(vpd_table_t& table, std::string_view patch);

}
