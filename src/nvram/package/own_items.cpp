// What a board keeps when a package replaces all else.
#include "formats/crc.h"
#include "formats/nvram/config.h"
#include "formats/nvram/vpd_text.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <iterator>

namespace nvram {

namespace {

using formats::bytes;
using image = std::vector<uint8_t>;

// These make the new content of an item. Empty: see the complaints.

// Whatever lies where a damaged entry leads can have got a good checksum. A block begins with the number of its groups,
// or with 0 until `nvm cfg` has written its header.
image function_block(bytes own, bytes brought, std::string& complaints) {
    constexpr uint32_t groups = std::size(formats::xcfg_layouts[0].group_words);
    const auto header = formats::get<uint32_t>(own);
    if ((header != groups && header != 0) || own.size() != nvm_cfg_size || brought.size() != nvm_cfg_size) {
        complaints = "The package's function blocks aren't like the board's.";
        return {};
    }
    image block(brought.begin(), brought.end()); // the address comes first in it, as two dwords
    std::ranges::copy(own.subspan(xcfg_header_size, 2 * sizeof(uint32_t)), &block[xcfg_header_size]);
    formats::seal(block);
    return block;
}

// The firmware's version is the package's to tell.
image vpd_item(bytes own, bytes brought, std::string& complaints) {
    const auto is_version = [](const vpd_tag_t& tag) {
        return (tag.name == "V0" || tag.name == "VA") && tag.data.starts_with("FFV");
    };
    vpd_table_t table, packaged;
    if (!formats::read_vpd_item(table, own, complaints) || !formats::read_vpd_item(packaged, brought, complaints))
        return {};
    std::erase_if(table.tags, is_version);
    std::ranges::copy_if(packaged.tags, std::back_inserter(table.tags),
                         [&](const vpd_tag_t& tag) { return is_version(tag) && !table.find(tag.name); });

    const size_t size = std::clamp(own.size() - sizeof vpd_revision, tight_vpd_area(table), roomy_vpd_area(table));
    say("Keeping this VPD. Should its write fail, \"nvm upgrade -vpd FILE\" takes these lines:\n%s",
        formats::vpd_table_to_text(table).c_str());
    return create_vpd_image(table, size, vpd_revision, complaints);
}

// In front of the trailer, for that is the package's own.
void replace_data(image& file, pkg_manifest_item_t& item, bytes data) {
    const size_t end = file.size() - formats::get<pkg_header_t>(file).trailer_length;
    file.insert(file.begin() + static_cast<ptrdiff_t>(end), data.begin(), data.end());
    item.entry.offset = static_cast<uint32_t>(end);
    item.entry.data_length = static_cast<uint32_t>(data.size());
    item.entry.checksum = formats::crc32(data);
}

}

bool own_items::hold(const nvm_dir_entry_t& entry) const {
    return (entry.type == NVM_TYPE_FCFG && !functions.empty()) ||
           (entry.type == NVM_TYPE_VPD && entry.ordinal == 0 && vpd);
}

int own_items::renew(Tcl_Interp* interp, image& file, std::span<pkg_manifest_item_t> items) const {
    const auto refuse = [&](uint16_t type, const std::string& reason) {
        const bool is_vpd = type == NVM_TYPE_VPD;
        shell::fail(interp, reason + (is_vpd ? " With -set_vpd it is made anew."
                                             : " With -set_mac all functions get their addresses anew."));
        Tcl_SetErrorCode(interp, "REPROG", is_vpd ? "vpd" : "mac", nullptr);
        return TCL_ERROR;
    };
    formats::directory entries;
    if (!fetch(interp, entries)) return TCL_ERROR;
    if (vpd && !formats::find_entry(entries, NVM_TYPE_VPD, 0))
        return refuse(NVM_TYPE_VPD, "The board has no VPD to keep.");

    std::vector<uint32_t> without_address = functions;
    for (const nvm_dir_entry_t& entry : entries) {
        if (!hold(entry)) continue;
        const bool is_vpd = entry.type == NVM_TYPE_VPD;
        image own;
        std::string complaint = read_whole(entries, entry, own);
        if (!complaint.empty()) return refuse(entry.type, complaint);

        const auto high = formats::get<uint32_t>(own, xcfg_header_size),
                   low = formats::get<uint32_t>(own, xcfg_header_size + 4);
        if (!is_vpd && (high | low) != 0) {
            say("Keeping address %04x%08x of function %u\n", high, low, entry.ordinal);
            std::erase(without_address, entry.ordinal);
        }
        for (pkg_manifest_item_t& item : items) {
            if (!brings_data(item) || item.entry.type != entry.type || item.entry.ordinal != entry.ordinal) continue;
            const bytes brought = formats::item_data(file, item);
            const image renewed = (is_vpd ? vpd_item : function_block)(own, brought, complaint);
            if (renewed.empty()) return refuse(entry.type, complaint);
            replace_data(file, item, renewed);
        }
    }
    if (!without_address.empty())
        return refuse(NVM_TYPE_FCFG, format("Function %u has no address to keep.", without_address[0]));

    formats::directory held;
    std::ranges::copy_if(entries, std::back_inserter(held), [&](const nvm_dir_entry_t& entry) { return hold(entry); });
    if (const nvm_dir_entry_t* const stray = find_stray(held))
        return refuse(stray->type, stray->type == NVM_TYPE_VPD ? damaged_vpd : damage_of_entry(*stray));
    return TCL_OK;
}

}
