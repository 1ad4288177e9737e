// The input is a VPD file, or a patch for VPD. The result must be an item that can be read again, or an error message.
#include "formats/nvram/vpd_text.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::string complaints;
    vpd_table_t table{"name", {{"SN", "1"}}};
    const auto item = formats::vpd_text_to_image(formats::text_in(data), complaints);
    require(item.empty() ? !complaints.empty() : formats::read_vpd_item(table, item, complaints));

    formats::patch_vpd_table(table, formats::text_in(data));
    for (const vpd_tag_t& tag : table.tags) require(tag.name.size() == 2 && tag.data.size() <= vpd_longest_value);
}
