// vpd: reads and changes the fields of the VPD (vital product data). They are stored in an item of the NVRAM or, on
// boards without that item, in the VPD block, which has a fixed place.
#include "device/current.h"
#include "device/device.h"
#include "nvram/commands.h"
#include "nvram/flash.h"
#include "nvram/items.h"
#include "nvram/manager.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/words.h"

#define INPUTS "# Inputs: <field name: (PN/EC/MN/SN/YA/FN/CC/FC/YB/Vx or PRODUCT_NAME)\n"
#define READ_USAGE "Usage: vpd read <field name> \n# Shows the requested VPD field value\n" INPUTS
#define SHOW_USAGE "Usage: vpd show\n# Show all VPD fields\n"

const char tcl_al_vpd_usage[] = "Read a vpd field, show all vpd fields\n\n" READ_USAGE SHOW_USAGE;

namespace {

using nvram::trace_vpd, shell::args;

constexpr char full_usage[] =
    READ_USAGE "Usage: vpd write <field name> <value>\n# Change the requested VPD field value\n" INPUTS SHOW_USAGE
               "Usage: vpd delete <field name>\n# Delete the requested VPD field value\n" INPUTS;

constexpr std::string_view product_name = "PRODUCT_NAME", binary_keyword = "YB";
constexpr char written_names[] = "PN/EC/MN/SN/YA/FN/CC/FC/YB/Vx or PRODUCT_NAME";

int refuse_name(const char* option, const std::string& name, const char* valid) {
    say("vpd %s failed! field name %s is incorrect\nfield name should be %s\n", option, name.c_str(), valid);
    return TCL_ERROR;
}

// Without PCI, the tool can only access the VPD block. If the board also has a VPD item, the block may be out of date,
// because over PCI the tool uses only the item. This function then prints a warning.
void warn_of_unreached_item() {
    formats::directory entries;
    if (uart_flash_init() == 0 && nvm_fetch_dir_entries(entries) == 0 && nvram::has_vpd(entries))
        say("Warning: without PCI this is the fixed VPD block, not the board's VPD item. They may differ.\n");
}

// Whether the command uses the VPD item, and not the VPD block. The directory is read each time, because a raw image
// may have added or removed the item since the device was selected. If the directory can't be read, returns true,
// because the functions for the item then report the reason.
bool uses_item(Tcl_Interp* interp, const char* option) {
    if (dg_get_no_pci_mode()) {
        warn_of_unreached_item();
    } else if (const lm_device* const device = device::selected()) {
        formats::directory entries;
        if (nvm_fetch_dir_entries(entries) != 0) return true;
        const bool present = nvram::has_vpd(entries);
        if (present != device->vpd_present) nvram::set_vpd_present(interp, present);
    }
    const bool item = current_number(interp, "IS_VPD_IMAGE") != 0;
    trace_vpd("tcl_al_vpd_%s_cmd(): is_vpd_image=%d\n", option, item);
    return item;
}

std::string shown_value(const vpd_tag_t& tag) {
    if (tag.name != binary_keyword) return std::string(formats::up_to_nul(tag.data));

    std::string text;
    for (const uint8_t byte : formats::bytes_in(tag.data)) text += format("%02x ", byte);
    return text;
}

int read_block(Tcl_Interp* interp, const char* option, std::vector<uint8_t>& block) {
    trace_vpd("tcl_al_vpd_%s_cmd(): nvm_offset=0x%x\n", option, vpd_block_offset);
    std::array<uint32_t, vpd_block_size / 4> words;
    if (common_nvm_read_nvram(vpd_block_offset, words) != 0)
        return shell::fail(interp, "Failed to read from NVM offset for VPD !!");
    formats::append(block, formats::bytes_of(words));
    return TCL_OK;
}

bool parse_block(formats::bytes block, vpd_info_t& info) {
    std::string complaints;
    const bool sound = dg_parse_vpd(info, block, complaints);
    shell::print(complaints);
    return sound;
}

int read_from_block(Tcl_Interp* interp, const std::string& name) {
    std::vector<uint8_t> block;
    if (read_block(interp, "read", block) != TCL_OK) return TCL_ERROR;
    vpd_info_t info;
    if (!parse_block(block, info)) say("Warning: The VPD block is damaged.\n");

    const formats::vpd_field* const field = formats::find_vpd_field(name);
    if (!field) return shell::answer(interp, "Unknown VPD field");
    const std::string& value = info.*field->member;
    return shell::answer(interp, value.empty() ? format("VPD field %s does not exist", field->title) : value);
}

int write_to_block(Tcl_Interp* interp, const std::string& name, std::string_view value) {
    std::vector<uint8_t> before;
    if (read_block(interp, "write", before) != TCL_OK) return TCL_ERROR;
    vpd_info_t info;
    const bool sound = parse_block(before, info);

    const formats::vpd_field* const field = formats::find_vpd_field(name);
    if (!field) return shell::fail(interp, "Unknown VPD field");
    if (value.size() > field->longest) return shell::fail(interp, "Input is too long for VPD " + name + " field !");
    if (!field->stored) return shell::fail(interp, "The VPD block has no place for the field " + name + " !");
    if (!sound) {
        return shell::fail(interp, format("The VPD block is damaged. Clear it with \"nvm fill %u %u 0\", then write "
                                          "all its fields.",
                                          vpd_block_offset, vpd_block_size));
    }

    info.*field->member = value;
    const std::vector<uint8_t> block = dg_vpd_build_image(info);
    if (block.empty()) return shell::fail(interp, "Together the fields are too long for the VPD block !");
    if (common_nvm_nvm_write(block, vpd_block_offset, 0) == 0) {
        // An empty block has no header. parse_block() has printed this as an error, although the write succeeds.
        if (before.front() != block.front())
            say("The VPD block was empty. Now it has a header, and the field is written.\n");
        return TCL_OK;
    }

    say("The VPD block may be incomplete. It should contain:\n");
    for (const char* const held : {"PRODUCT_NAME", "PN", "EC", "SN", "MN", "V0"})
        say("%s = %s\n", held, (info.*formats::find_vpd_field(held)->member).c_str());
    return shell::fail(interp, "Failed to program updated VPD info to NVM !!");
}

int write_to_item(Tcl_Interp* interp, const std::string& name, std::string_view value) {
    if (name != product_name && name.size() != 2) return refuse_name("write", name, written_names);
    std::string data(value);
    if (name == binary_keyword && !formats::hex_bytes(value, data))
        return shell::fail(interp, "The field YB takes hexadecimal bytes, with blanks between them !");

    vpd_item_t item;
    if (get_vpd_image(interp, item) != 0) return TCL_ERROR;
    if (name == product_name) {
        item.table.identifier = data;
    } else if (vpd_tag_t* const tag = item.table.find(name)) {
        tag->data = data;
    } else {
        shell::answer(interp, "VPD tag not found. Adding a new VDP tag ..");
        item.table.tags.push_back({name, data});
    }
    return nvram::store_vpd(interp, item, item.area_size());
}

// Reads the VPD item to show it. A damaged item is shown too, after a warning.
int read_to_show(Tcl_Interp* interp, vpd_item_t& item) {
    const int code = get_vpd_image(interp, item);
    if (code == TCL_OK && !item.sound) say("Warning: %s\n", nvram::damaged_vpd);
    return code;
}

int tcl_al_vpd_read_cmd(Tcl_Interp* interp, args words) {
    std::string name(shell::view(words[0]));
    if (vpd_check_field_name(name) != 0)
        return refuse_name("read", name, "PN/EC/MN/SN/YA/FN/CC/FC/YB/VB/Vx or PRODUCT_NAME");
    if (!uses_item(interp, "read")) return read_from_block(interp, name);

    vpd_item_t item;
    if (read_to_show(interp, item) != TCL_OK) return TCL_ERROR;
    if (name == product_name) return shell::answer(interp, formats::up_to_nul(item.table.identifier));
    const vpd_tag_t* const tag = item.table.find(name);
    return shell::answer(interp, tag ? shown_value(*tag) : "Requested tag is not found in VPD info!");
}

int tcl_al_vpd_show_cmd(Tcl_Interp* interp, args) {
    std::string text = "VPD information: \n";
    if (!uses_item(interp, "show"))
        return dg_get_no_pci_mode() || dg_current() ? shell::answer(interp, text) : TCL_ERROR;

    vpd_item_t item;
    if (read_to_show(interp, item) != TCL_OK) return TCL_ERROR;
    text += "PRODUCT_NAME = " + formats::printable(item.table.identifier) + "\n";
    for (const vpd_tag_t& tag : item.table.tags) text += formats::printable(tag.name + " = " + shown_value(tag)) + "\n";
    return shell::answer(interp, text);
}

int tcl_al_vpd_write_cmd(Tcl_Interp* interp, args words) {
    std::string name(shell::view(words[0]));
    const std::string_view value = shell::view(words[1]);
    if (vpd_check_field_name(name) != 0) return refuse_name("write", name, written_names);
    if (value.size() > vpd_longest_value) {
        say("field data exceeds the maximum length allowed %zu \n", vpd_longest_value);
        return TCL_ERROR;
    }
    return uses_item(interp, "write") ? write_to_item(interp, name, value) : write_to_block(interp, name, value);
}

// Deletes a field of the VPD. The shorter VPD item replaces the old one in one request. If the old item were erased
// first, a failure could cost the board its whole VPD.
int tcl_al_vpd_delete_cmd(Tcl_Interp* interp, args words) {
    std::string name(shell::view(words[0]));
    if (vpd_check_field_name(name) != 0) return refuse_name("delete", name, "PN/EC/MN/SN/YA/FN/CC/FC/YB/Vx");
    if (!uses_item(interp, "delete"))
        return shell::fail(interp, "VPD image does not exist. You can not delete VPD tag !!");

    vpd_item_t item;
    if (get_vpd_image(interp, item) != 0) return TCL_ERROR;
    if (name == product_name) return shell::fail(interp, "You can not delete the Product Name tag from VPD !");

    std::vector<vpd_tag_t>& tags = item.table.tags;
    auto tag = tags.begin();
    for (; tag != tags.end(); ++tag) {
        trace_vpd("tcl_al_vpd_delete_cmd(): i=%td tag_name=%s\n", tag - tags.begin(),
                  formats::printable(tag->name).c_str());
        if (tag->name == name) break;
    }
    if (tag == tags.end()) return shell::fail(interp, "VPD tag not found. Nothing to delete ..");
    trace_vpd("tcl_al_vpd_delete_cmd(): Found a matching VPD tag to delete\n");
    tags.erase(tag);
    trace_vpd("tcl_al_vpd_delete_cmd(): vpd_table.no_tags=%zu\n", tags.size());

    const size_t size = std::min(item.area_size(), nvram::tight_vpd_area(item.table));
    if (size < item.area_size()) nvram::trace_new_vpd_area("delete", item, size);
    return nvram::store_vpd(interp, item, size);
}

int tcl_al_vpd_help(Tcl_Interp*, args) {
    shell::print(full_usage);
    return TCL_OK;
}

constexpr shell::option options[] = {{"read", tcl_al_vpd_read_cmd, 1, 1, "vpd read <field name>"},
                                     {"show", tcl_al_vpd_show_cmd, 0, 0, "vpd show"},
                                     {"write", tcl_al_vpd_write_cmd, 2, 2, "vpd write <field name> <value>"},
                                     {"delete", tcl_al_vpd_delete_cmd, 1, 1, "vpd delete <field name>"},
                                     {"help", tcl_al_vpd_help},
                                     {}};

}

int tcl_al_vpd_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options,
                           "vpd option=(read| show| write | delete | help) arg...");
}
