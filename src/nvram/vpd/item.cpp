#include "chip/lm_device.h"
#include "formats/crc.h"
#include "formats/nvram/vpd_text.h"
#include "nvram/items.h"
#include "nvram/undo.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/tcl.h"

namespace {

// 0, also when there is no item and ENTRY stays empty.
int get_vpd_image_len(Tcl_Interp* interp, nvm_dir_entry_t& entry) {
    const std::string chip = shell::get(interp, "::current", "CHIP_CFG");
    if (chip == "ZV2" || chip == "NJB_E" || chip == "KQ_E") return 1;

    formats::directory entries;
    if (nvram::fetch_mended(entries) != 0) {
        uint32_t count, length;
        const bool has_header = nvm_get_dir_info(count, length) == 0;
        return shell::fail(interp, has_header ? "Get Dir Entries failed." : " Get Dir Header failed.");
    }
    const auto found = std::ranges::find(entries, NVM_TYPE_VPD, &nvm_dir_entry_t::type);
    entry = found == entries.end() ? nvm_dir_entry_t{} : *found;
    return 0;
}

void trace_table(const vpd_table_t& table, size_t size) {
    constexpr size_t keyword_header = 3, headers_and_end = 7;
    const size_t required = calc_vpd_info_total_length(table);
    msg_printf(no_colour, print_warning, "calc_vpd_info_total_length(): total_len=%zu no_tags=%zu\n", required,
               table.tags.size());
    msg_printf(no_colour, print_warning, "create_vpd_image(): vpd_table_size=%zu required length=%zu\n", size,
               required);

    size_t remaining = size - table.identifier.size() - headers_and_end;
    for (size_t i = 0; i < table.tags.size(); ++i) {
        const vpd_tag_t& tag = table.tags[i];
        remaining -= keyword_header + tag.data.size();
        msg_printf(no_colour, print_warning,
                   "create_vpd_image(): tag_idx=%zu tag_name=%s tag_len=%zu tag_data=%s len_remaining=%zu\n", i,
                   tag.name.c_str(), tag.data.size(), tag.data.c_str(), remaining);
    }
    msg_printf(no_colour, print_warning, "create_vpd_image(): len_remaining=%zu\n", remaining);
}

}

int get_vpd_image(Tcl_Interp* interp, vpd_item_t& item) {
    if (get_vpd_image_len(interp, item.entry) != 0 || item.entry.data_length == 0) {
        say("get_vpd_image_len failed\n");
        return 1;
    }
    if (nvram::read_item(item.entry, item.data) != 0) return shell::fail(interp, "Get NVM Entry failed.");
    item.sound = formats::has_checksum(item.entry, item.data);

    std::string complaints;
    if (formats::read_vpd_item(item.table, item.data, complaints)) return 0;
    shell::print(complaints);
    return 1;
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

void trace_new_vpd_area(const char* option, const vpd_item_t& item, size_t size) {
    msg_printf(no_colour, print_warning, "tcl_al_vpd_%s_cmd(): vpd_info_total_len=%zu vpd_table_size=%zu\n", option,
               calc_vpd_info_total_length(item.table), item.area_size());
    msg_printf(no_colour, print_warning, "tcl_al_vpd_%s_cmd(): Required vpd_image_size=%zu\n", option, size + 4);
}

int store_vpd(Tcl_Interp* interp, const vpd_item_t& item, size_t size) {
    constexpr uint32_t revision = 1;
    if (calc_vpd_info_total_length(item.table) > size) {
        size = tight_vpd_area(item.table);
        trace_new_vpd_area("write", item, size);
    }
    trace_table(item.table, size);

    std::string complaints;
    const std::vector<uint8_t> image = create_vpd_image(item.table, size, revision, complaints);
    shell::print(complaints);
    if (image.empty()) return shell::fail(interp, "Failed to create VPD image!\n");

    // A new checksum would hide the damage, unless this is the very item that an interrupted write was to leave.
    if (!item.sound && !formats::has_checksum(item.entry, image))
        return shell::fail(interp, "The VPD item doesn't match its checksum. Program it anew: nvm upgrade -vpd");

    const auto write = [&] { return nvm_write_item({.type = NVM_TYPE_VPD, .ordinal = item.entry.ordinal}, image); };
    if ((item.sound ? write_undoably(undo_name(item.entry), item.data, image, write) : write()) == 0) return TCL_OK;
    if (item.sound)
        say("Run the command again in this folder. Elsewhere a file with these lines brings it back by \"nvm upgrade "
            "-vpd\":\n%s",
            formats::vpd_table_to_text(item.table, size).c_str());
    return shell::fail(interp, "Failed to program updated VPD image !!");
}

void set_vpd_present(Tcl_Interp* interp, bool present) {
    if (lm_device* const device = device::selected()) device->vpd_present = present;
    shell::set(interp, "::current", "IS_VPD_IMAGE", present ? "1" : "0");
}

}
