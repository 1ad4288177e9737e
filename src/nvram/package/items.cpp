#include "nvram/items.h"
#include "formats/crc.h"
#include "nvram/package.h"
#include "shell/print.h"

namespace nvram {

namespace {

constexpr size_t most_listed_properties = 32;

void print_properties(formats::bytes file) {
    std::vector<pkg_property_t> properties = pkg_tlv_list(file);
    properties.resize(std::min(properties.size(), most_listed_properties));
    say("%-25s : %zu\n", "Properties", properties.size());

    size_t number = 0;
    for (const auto& [type, value] : properties) {
        say("Property #%-3zu %11s : %u\n", ++number, "Type", static_cast<unsigned>(type));
        say("%25s : %zu bytes\n", "Length", value.size());
        say("%25s : %s\n", "Value", formats::hex_text(formats::text_in(value), " ").c_str());
    }
}

void print_text(formats::bytes file, const char* title, pkg_property type) {
    const std::string text = formats::property_text(file, type);
    if (!text.empty()) say("%-25s : %s\n", title, text.c_str());
}

void print_audience(formats::bytes file) {
    std::string ids;
    for (const uint16_t id : supported_devices(file)) ids += format("%04X ", id);
    if (!ids.empty()) say("%-25s : %s\n", "Supported Device IDs", ids.c_str());

    say("%-25s : %04X\n", "PCI Subsystem Vendor ID",
        property_or<uint16_t>(file, pkg_property::subsystem_vendor, 0xFFFF));
    say("%-25s : %04X\n", "PCI Subsystem ID", property_or<uint16_t>(file, pkg_property::subsystem, 0xFFFF));
    say("%-25s : %02X\n", "Minimum Chip Revision", property_or<uint8_t>(file, pkg_property::min_revision, 0));
    say("%-25s : %02X\n", "Maximum Chip Revision", property_or<uint8_t>(file, pkg_property::max_revision, 0xFF));
}

const char* or_unknown(const char* name) { return name ? name : "unknown"; }

}

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items) {
    const auto header = formats::get<pkg_header_t>(file);
    say("%-25s : %s\n", "Package File Name", std::string(name).c_str());
    say("%-25s : %zu bytes\n", "Package File Length", file.size());
    say("%-25s : %u bytes\n", "Trailer Length", header.trailer_length);
    say("%-25s : %zu bytes\n", "Property Stream Length", header.manifest_offset - sizeof header);
    print_properties(file);
    print_text(file, "Package Description", pkg_property::description);
    print_text(file, "Created By", pkg_property::created_by);
    print_text(file, "Created On", pkg_property::created_on);
    print_audience(file);
    say("%-25s : %u bytes\n", "Manifest Offset", header.manifest_offset);
    say("%-25s : %zu\n", "Manifest Items", items.size());
}

void print_package_item(size_t number, const pkg_manifest_item_t& item) {
    const nvm_dir_entry_t& entry = item.entry;
    say("Item #%-3zu %15s : %u (%s)\n", number, "Type", entry.type, or_unknown(pkg_dir_type_name(entry.type)));
    say("%25s : %u\n", "Ordinal", entry.ordinal);
    say("%25s : 0x%04X\n", "Extension Flags", entry.ext);
    say("%25s : 0x%04X\n", "Attribute Flags", entry.attr);
    say("%25s : %u bytes\n", "Location", entry.offset);
    say("%25s : %u bytes\n", "Length", entry.length);
    say("%25s : %u bytes\n", "Data Length", entry.data_length);
    say("%25s : 0x%08X\n", "Checksum", entry.checksum);
    say("%25s : %u (%s)\n", "Directive", static_cast<unsigned>(item.directive),
        or_unknown(pkg_install_action_name(item.directive)));
    if (item.description[0] != '\0') say("%25s : %s\n", "Description", formats::printable(item.description).c_str());
}

// Reads the whole directory to look for the board's item. The firmware could search for the item, but its response is
// the same for "not found" and "search failed". So after a failed search, the board could lose its configuration.
std::string read_directive(const pkg_manifest_item_t& item, item_task& task) {
    task = {.program = item.directive == pkg_action::install};
    if (task.program || item.directive >= pkg_action::patch) return {};

    formats::directory entries;
    std::vector<uint8_t> own;
    if (nvm_fetch_dir_entries(entries) != 0) return unreadable_directory;
    const nvm_dir_entry_t* const present = counterpart(entries, item.entry);
    task.program = item.directive == (present ? pkg_action::replace : pkg_action::create);
    if (item.directive == pkg_action::remove && present) task.erased_slot = formats::slot_of(entries, *present);
    return item.directive == pkg_action::create && present ? read_whole(entries, *present, own) : "";
}

std::string compare_with_board(const nvm_dir_entry_t& item, formats::bytes data) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return "PKG: Get Dir Entries failed.";
    const nvm_dir_entry_t* const entry = counterpart(entries, item);
    if (!entry) return "PKG: Failed to find programmed directory.";

    if (entry->data_length != data.size()) {
        return format("PKG: Updated Directory entry data_length(%x) does not match item data_length(%zx)\n",
                      entry->data_length, data.size());
    }
    if (!formats::has_checksum(*entry, data)) {
        return format("PKG: Updated Directory entry CRC(%x) does not match computed item CRC(%x)\n", entry->checksum,
                      formats::crc32(data));
    }
    if (const nvm_dir_entry_t* const wrong = entry->attr != item.attr ? entry : find_stray(entries))
        return "PKG: " + damage_of_entry(*wrong) + "\n";

    std::vector<uint8_t> stored;
    if (read_item(*entry, stored) != 0) return "PKG: Get NVM Image failed.";
    if (formats::text_in(stored) == formats::text_in(data)) return {};

    const auto [is, should] = std::ranges::mismatch(stored, data);
    return format("PKG: Detected byte mismatch between newly written image and item image!!!!\n"
                  "PKG: Mismatch detected at byte offset 0x%tx, NVM value: 0x%x, Expected value: 0x%x\n"
                  "PKG: Image start NVRAM location: 0x%x\nPKG: Image mismatch detected!!!",
                  is - stored.begin(), *is, *should, entry->offset);
}

std::vector<uint16_t> supported_devices(formats::bytes file) {
    formats::bytes value;
    pkg_tlv_find(file, pkg_property::device_ids, value);
    std::vector<uint16_t> ids;
    for (formats::reader in(value); in.left() >= 2;) ids.push_back(in.get<uint16_t>());
    return ids;
}

}
