#include "chip/lm_device.h"
#include "formats/nvram/vpd_text.h"
#include "nvram/items.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/tcl.h"

using nvram::trace_vpd;

namespace {

// Finds the directory entry of the VPD item. If there is none, ENTRY is empty, and the function still returns 0.
int get_vpd_image_len(Tcl_Interp* interp, nvm_dir_entry_t& entry) {
    if (shell::get(interp, "::current", "CHIP_CFG") == "ZV2") return 1; // the chip isn't known

    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) {
        uint32_t count, length;
        const bool has_header = nvm_get_dir_info(count, length) == 0;
        return shell::fail(interp, has_header ? nvram::unreadable_directory : " Get Dir Header failed.");
    }
    const auto found = std::ranges::find(entries, NVM_TYPE_VPD, &nvm_dir_entry_t::type);
    entry = found == entries.end() ? nvm_dir_entry_t{} : *found;
    return 0;
}

// Prints how the table fills an area of SIZE bytes, if the command `output` asks for that.
void trace_layout(const vpd_table_t& table, size_t size) {
    const size_t required = calc_vpd_info_total_length(table);
    const size_t before_tags = table.identifier.size() + 2 * vpd_header_size;
    trace_vpd("create_vpd_image(): vpd_table_size=%zu\n", size);
    trace_vpd("calc_vpd_info_total_length(): total_len=%zu\n", before_tags);
    trace_vpd("calc_vpd_info_total_length(): total_len=%zu no_tags=%zu\n", required, table.tags.size());
    trace_vpd("create_vpd_image(): vpd_table_size=%zu required length=%zu\n", size, required);
    if (required > size) return;

    size_t remaining = size - before_tags - table.writable.size() - 1; // the last byte is the end tag
    for (size_t i = 0; i < table.tags.size(); ++i) {
        const vpd_tag_t& tag = table.tags[i];
        remaining -= vpd_header_size + tag.data.size();
        trace_vpd("create_vpd_image(): tag_idx=%zu tag_name=%s tag_len=%zu tag_data=%s len_remaining=%zu\n", i,
                  formats::printable(tag.name).c_str(), tag.data.size(), formats::printable(tag.data).c_str(),
                  remaining);
    }
    trace_vpd("create_vpd_image(): len_remaining=%zu\n", remaining);
}

bool board_holds(const nvm_dir_entry_t& item, formats::bytes image) {
    formats::directory entries;
    std::vector<uint8_t> stored;
    if (nvm_fetch_dir_entries(entries) != 0) return false;
    const nvm_dir_entry_t* const entry = formats::find_entry(entries, item.type, item.ordinal);
    return entry && nvram::read_whole(entries, *entry, stored).empty() &&
           formats::text_in(stored).starts_with(formats::text_in(image));
}

}

int get_vpd_image(Tcl_Interp* interp, vpd_item_t& item) {
    const int status = get_vpd_image_len(interp, item.entry);
    if (status != 0 || item.entry.data_length == 0) {
        say("get_vpd_image_len failed\n");
        return status != 0 ? status : shell::fail(interp, "Failed to get VPD image information !!");
    }
    std::vector<uint8_t> data;
    if (nvram::read_item(item.entry, data) != 0) return shell::fail(interp, nvram::unreadable_item);
    item.sound = formats::has_checksum(item.entry, data);

    std::string complaints;
    const bool read = formats::read_vpd_item(item.table, data, complaints);
    for (size_t i = 0; const vpd_tag_t& tag : item.table.tags) {
        msg_printf(no_colour, print_verbose, "tag_idx=%zu tag_name=%s tag_data=%s\n", i++,
                   formats::printable(tag.name).c_str(), formats::printable(tag.data).c_str());
    }
    shell::print(complaints);
    if (read) return 0;
    return item.sound ? 1 : shell::fail(interp, nvram::damaged_vpd);
}

std::vector<uint8_t> vpd_file_to_image(std::string_view text, std::string& complaints) {
    formats::vpd_description vpd;
    if (!formats::read_vpd_text(vpd, text, complaints)) return {};

    trace_vpd("vpd_table_size=%zu required_vpd_size=%zu\n", vpd.size, vpd.required_size());
    if (vpd.required_size() <= vpd.size) trace_layout(vpd.table, vpd.size);
    return formats::vpd_image_of(vpd, complaints);
}

int vpd_apply_patch(Tcl_Interp* interp, std::string_view text) {
    vpd_item_t item;
    if (get_vpd_image(interp, item) != 0) return 0;
    if (formats::patch_vpd_table(item.table, text)) return nvram::store_vpd(interp, item, item.area_size()) == TCL_OK;

    say("field data exceeds the maximum length allowed %zu \n", vpd_longest_value);
    return 0;
}

namespace nvram {

size_t tight_vpd_area(const vpd_table_t& table) { return calc_vpd_info_total_length(table) / 4 * 4 + 4; }

void trace_vpd(const char* form, ...) {
    va_list arguments;
    va_start(arguments, form);
    msg_printf(no_colour, print_warning, "%s", format_list(form, arguments).c_str());
    va_end(arguments);
}

void trace_new_vpd_area(const char* option, const vpd_item_t& item, size_t size) {
    trace_vpd("tcl_al_vpd_%s_cmd(): vpd_info_total_len=%zu vpd_table_size=%zu\n", option,
              calc_vpd_info_total_length(item.table), item.area_size());
    trace_vpd("tcl_al_vpd_%s_cmd(): Required vpd_image_size=%zu\n", option, size + sizeof vpd_revision);
}

int store_vpd(Tcl_Interp* interp, const vpd_item_t& item, size_t size) {
    // A factory may have padded the item. One keyword fills the rest of the area, so the padding is limited: the length
    // of a keyword is stored in one byte.
    constexpr size_t most_padding = 248;
    size = std::min(size, tight_vpd_area(item.table) + most_padding);
    if (calc_vpd_info_total_length(item.table) > size) {
        size = tight_vpd_area(item.table);
        trace_new_vpd_area("write", item, size);
    }
    trace_layout(item.table, size);

    std::string complaints;
    const std::vector<uint8_t> image = create_vpd_image(item.table, size, vpd_revision, complaints);
    shell::print(complaints);
    if (image.empty()) return shell::fail(interp, "Failed to create VPD image!\n");

    // A damaged item isn't written again, because a new checksum would hide the damage. The exception is an interrupted
    // write that is now completed: then the directory has the checksum of this very image.
    if (!item.sound && !formats::has_checksum(item.entry, image)) return shell::fail(interp, damaged_vpd);

    const nvm_dir_entry_t entry = {NVM_TYPE_VPD, item.entry.ordinal, item.entry.ext, item.entry.attr};
    if (nvm_write_item(entry, image) == 0 && board_holds(entry, image)) return TCL_OK;
    say("Run the command again. If that fails too, write these lines into a file, and restore the VPD with \"nvm "
        "upgrade -vpd "
        "FILE\":\n%s",
        formats::vpd_table_to_text(item.table).c_str());
    return shell::fail(interp, "Failed to program updated VPD image !!");
}

bool has_vpd(const formats::directory& entries) {
    return std::ranges::count(entries, NVM_TYPE_VPD, &nvm_dir_entry_t::type) > 0;
}

void set_vpd_present(Tcl_Interp* interp, bool present) {
    if (lm_device* const device = device::selected()) device->vpd_present = present;
    shell::set(interp, "::current", "IS_VPD_IMAGE", present ? "1" : "0");
}

}
