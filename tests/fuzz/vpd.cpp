// The input is VPD in each form in which a board stores it: the NVRAM item, the fixed block and the PCI capability. If
// VPD can be read, it must be possible to write it and to read it again.
#include "formats/nvram/vpd.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::string complaints;
    formats::vpd_read_only_end(data);
    require(formats::vpd_family_version(data).size() < 16);

    vpd_info_t info, again;
    dg_parse_vpd(info, data, complaints);
    if (const auto block = dg_vpd_build_image(info); !block.empty())
        require(dg_parse_vpd(again, block, complaints) && dg_vpd_build_image(again) == block);

    vpd_table_t table, reread;
    if (!formats::read_vpd_item(table, data, complaints)) return;
    const size_t size = calc_vpd_info_total_length(table);
    const auto item = create_vpd_image(table, size, 1, complaints);
    require(formats::read_vpd_item(reread, item, complaints) && create_vpd_image(reread, size, 1, complaints) == item);
}
