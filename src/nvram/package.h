// Functions for the commands that install a package, a file with items for the NVRAM.
#pragma once
#include "formats/nvram/package.h"
#include "nvram/directory.h"
#include <optional>
#include <tcl.h>

namespace nvram {

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items);
void print_package_item(size_t number, const pkg_manifest_item_t& item); // NUMBER counts from 1

// What is to be done with one item of a package. The item has a directive, such as "install only if the board has the
// item already".
struct item_task {
    bool program = false;
    std::optional<uint16_t> erased_slot;
};

// Finds out what the item's directive means on this board. Patches are left to the caller. Returns an error message, or
// an empty string. An item that is to be created but is there already, and damaged, is an error too.
std::string read_directive(const pkg_manifest_item_t& item, item_task& task);

// The functions for the unfinished mark, a line in the package log of a board whose programming isn't complete. The
// numbered steps are described at the top of package/unfinished.cpp. Functions that return a text return an error
// message, or an empty string.

inline bool is_package_log(const nvm_dir_entry_t& entry) {
    return entry.type == NVM_TYPE_PKG_LOG && entry.ordinal == 0;
}
const nvm_dir_entry_t* find_package_log(const formats::directory& entries); // or null if there is none

// Returns the board's unfinished mark. The text is empty if the board has none, or if the package log can't be read.
std::string board_mark();

// Returns the message for a board with an unfinished mark, or with a package log that can't be read.
std::string unfinished_package();

// Step 1: finds what the unfinished mark stores for OPTION, which is "-keep_mac" or "-keep_vpd". VALUE stays empty if
// the board's own items still have the data.
std::string find_stored(std::string_view option, std::string& value);

// Step 1: finds the VPD that the board is to keep, in the unfinished mark or in the board's own item, and prints it.
std::string find_vpd_to_keep(std::vector<uint8_t>& item);

// Step 2: writes the unfinished mark. If the package REPLACES_ALL items, the other lines of the log are removed.
std::string begin_package(const std::string& mark, bool replaces_all);

// Step 3: adds LINE to the package log. If the package has BROUGHT a log, that replaces the board's.
// Step 5, unless it KEEPS_MARK: removes the unfinished mark.
std::string end_package(const std::string& line, std::optional<formats::bytes> brought, bool keeps_mark, bool validate);
inline std::string finish_package() { return end_package("", {}, false, true); }

// Step 4: writes the VPD that the board is to keep, with the package's version of the firmware. TCL_OK, or TCL_ERROR
// with a message.
int restore_vpd(Tcl_Interp* interp, formats::bytes item);

// Does what `nvm pkgprg FILE -validate` does, but the board keeps its VPD if KEEPS_VPD is set, and ADDRESSES are stored
// in the unfinished mark: "FUNCTION,ADDRESS,...". The caller must then write the addresses (step 4), and remove the
// unfinished mark (step 5).
int reprogram(Tcl_Interp* interp, Tcl_Obj* file, const std::string& addresses, bool keeps_vpd);

// Whether the package has data for this item. Other directives remove an item or patch it.
inline bool brings_data(const pkg_manifest_item_t& item) { return item.directive < pkg_action::remove; }

// Returns how the board's item or its directory entry differs from what was written, or an empty string.
std::string compare_with_board(const nvm_dir_entry_t& item, formats::bytes data);

// Returns a property of the package, or ABSENT if the package has no property of that type and size.
template <class Number> Number property_or(formats::bytes file, pkg_property type, Number absent) {
    formats::bytes value;
    return pkg_tlv_find(file, type, value) == sizeof(Number) ? formats::get<Number>(value) : absent;
}
std::vector<uint16_t> supported_devices(formats::bytes file); // empty if the package is for all devices

}
