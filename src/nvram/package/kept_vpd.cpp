// The VPD that a board keeps when a package replaces all its items. The steps of that are described at the top of
// unfinished.cpp.
#include "formats/nvram/vpd_text.h"
#include "formats/text.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <iterator>

namespace nvram {

namespace {

bool is_version(const vpd_tag_t& tag) { return (tag.name == "V0" || tag.name == "VA") && tag.data.starts_with("FFV"); }

// Replaces the firmware's versions in the VPD that the board keeps, OWN, by those in the package's VPD. A customer can
// have a version of its own that the package lacks. This version stays.
void renew_versions(vpd_table_t& own, vpd_table_t& of_package) {
    for (vpd_tag_t& field : own.tags) {
        if (!is_version(field)) continue;
        const vpd_tag_t* const renewed = of_package.find(field.name);
        if (renewed && is_version(*renewed)) {
            field = *renewed;
        } else {
            say("The VPD keeps the version %s in its field %s, because the package has no new one. To change it, use "
                "\"vpd write %s\".\n",
                formats::printable(field.data).c_str(), field.name.c_str(), field.name.c_str());
        }
    }
    std::ranges::copy_if(of_package.tags, std::back_inserter(own.tags),
                         [&](const vpd_tag_t& tag) { return is_version(tag) && !own.find(tag.name); });
}

}

std::string find_vpd_to_keep(std::vector<uint8_t>& item) {
    std::string digits;
    if (std::string complaint = find_stored("-keep_vpd", digits); !complaint.empty()) return complaint;
    uint32_t byte = 0;
    for (size_t i = 0; i < digits.size() && formats::number_in_base(digits.substr(i, 2), 16, byte); i += 2)
        item.push_back(static_cast<uint8_t>(byte));
    if (digits.empty()) {
        formats::directory entries;
        if (nvm_fetch_dir_entries(entries) != 0) return unreadable_directory;
        const nvm_dir_entry_t* const entry = formats::find_entry(entries, NVM_TYPE_VPD, 0);
        if (!entry) return "The board has no VPD to keep.";
        if (!read_whole(entries, *entry, item).empty())
            return "The VPD is damaged or can't be read, so the board can't keep it.";
    }

    vpd_table_t table;
    std::string complaints;
    if (!formats::read_vpd_item(table, item, complaints)) return complaints;
    say("Keeping this VPD. If it is lost, \"nvm upgrade -vpd FILE\" writes it from a file with these lines:\n%s",
        formats::vpd_table_to_text(table).c_str());
    return {};
}

int restore_vpd(Tcl_Interp* interp, formats::bytes item) {
    vpd_item_t vpd;
    vpd_table_t own;
    std::string complaints;
    formats::directory entries;
    formats::read_vpd_item(own, item, complaints);
    if (!fetch(interp, entries)) return TCL_ERROR;
    if (has_vpd(entries)) {
        if (get_vpd_image(interp, vpd) != 0) return TCL_ERROR;
        renew_versions(own, vpd.table);
    }
    vpd.table = own;
    vpd.sound = true;
    return store_vpd(interp, vpd, item.size() - sizeof vpd_revision);
}

}
