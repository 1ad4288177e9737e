// What the subcommands that take a package share: its listing, and what an item's directive asks of the board.
#pragma once
#include "formats/nvram/package.h"
#include "nvram/directory.h"
#include <optional>
#include <tcl.h>

namespace nvram {

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items);
void print_package_item(size_t number, const pkg_manifest_item_t& item); // NUMBER counts from 1

// What an item's directive asks of the board; a patch asks for neither. Answers why it can't be done, so too when the
// item is only to be created, and the board's own is damaged.
struct item_task {
    bool program = false;
    std::optional<uint16_t> erased_slot;
};
std::string read_directive(const pkg_manifest_item_t& item, item_task& task);

// The unfinished mark in the package log: unfinished.cpp tells how a package gets onto a board, in numbered steps.
// Those that return a text return an error message, or an empty string.

inline bool is_package_log(const nvm_dir_entry_t& entry) {
    return entry.type == NVM_TYPE_PKG_LOG && entry.ordinal == 0;
}
const nvm_dir_entry_t* find_package_log(const formats::directory& entries); // null: there is none

std::string board_mark();         // the board's unfinished mark; empty if it has none, or can't be read
std::string unfinished_package(); // what to tell of a board with an unfinished mark, or with a log that can't be read

// Step 1: finds what the unfinished mark stores for OPTION, "-keep_mac" or "-keep_vpd". VALUE stays empty if the
// board's own items still have it. The second takes the VPD from there too, and prints it.
std::string find_stored(std::string_view option, std::string& value);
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

// `nvm pkgprg FILE -validate` for a board that keeps its VPD, or these ADDRESSES: "FUNCTION,ADDRESS,...". It leaves the
// steps 4, for addresses, and 5 to the caller.
int reprogram(Tcl_Interp* interp, Tcl_Obj* file, const std::string& addresses, bool keeps_vpd);

inline bool brings_data(const pkg_manifest_item_t& item) { return item.directive < pkg_action::remove; }

// How the board's item and its directory entry differ from what was written; empty: they don't.
std::string compare_with_board(const nvm_dir_entry_t& item, formats::bytes data);

// ABSENT without a property of that size.
template <class Number> Number property_or(formats::bytes file, pkg_property type, Number absent) {
    formats::bytes value;
    return pkg_tlv_find(file, type, value) == sizeof(Number) ? formats::get<Number>(value) : absent;
}
std::vector<uint16_t> supported_devices(formats::bytes file); // empty: any

}
