// Reads and writes VPD as a text. A file describes all VPD of a board, and a patch changes some of its keywords. This
// is a file:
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
    size_t size = 0; // the size that the file states for the resources
    vpd_table_t table;

    // Returns what the tool prints as the required size. This includes the revision number, but not the headers of the
    // resources, so the resources need a few bytes more.
    size_t required_size() const;
};

// Return false or an empty vector if the text is invalid, and add an error message to COMPLAINTS. vpd_text_to_image()
// calls the other two functions.
bool read_vpd_text(vpd_description& vpd, std::string_view text, std::string& complaints);
std::vector<uint8_t> vpd_image_of(const vpd_description& vpd, std::string& complaints);
std::vector<uint8_t> vpd_text_to_image(std::string_view text, std::string& complaints);

// The text doesn't contain the writable fields, because the format of the file has no place for them. Other fields that
// the file can't contain, because they are too long or their names are unknown, are written as comments.
std::string vpd_table_to_text(const vpd_table_t& table);

// Changes keywords of the table. PATCH has lines such as R.SN = "ABC". Keywords that the table doesn't contain are
// skipped. Returns false if a value is too long.
bool patch_vpd_table(vpd_table_t& table, std::string_view patch);

}
