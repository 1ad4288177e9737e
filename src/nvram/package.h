// Functions for the commands that install a package, a file with items for the NVRAM.
#pragma once
#include "formats/nvram/package.h"
#include "nvram/directory.h"
#include <optional>
#include <tcl.h>

namespace nvram {

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items);
void print_package_item(size_t number, const pkg_manifest_item_t& item); // NUMBER counts from 1

// What the tool must do with one item of a package. This depends on the item's directive, such as "install only if the
// board has the item already", and on the board.
struct item_task {
    bool program = false;
    std::optional<uint16_t> erased_slot;
};

// Finds out what the item's directive means on this board, and stores it in TASK. The caller must handle the directive
// `patch`. Returns an error message, or an empty string. If the directive is `create`, but the board already has the
// item, and that item is damaged, that is an error too.
std::string read_directive(const pkg_manifest_item_t& item, item_task& task);

// The functions for the unfinished mark. This is a line in a board's package log, which says that the programming of
// the board isn't finished. The numbered steps are described at the top of package/unfinished.cpp. Functions that
// return a string return an error message, or an empty string.

inline bool is_package_log(const nvm_dir_entry_t& entry) {
    return entry.type == NVM_TYPE_PKG_LOG && entry.ordinal == 0;
}
const nvm_dir_entry_t* find_package_log(const formats::directory& entries); // or null if there is none

// Returns the board's unfinished mark. The string is empty if the board has no mark, or if the package log can't be
// read.
std::string board_mark();

// Returns the message for a board with an unfinished mark, or with a package log that can't be read.
std::string unfinished_package();

// Step 1: reads the data that the unfinished mark keeps for OPTION: MAC addresses for "-keep_mac", or the VPD for
// "-keep_vpd". VALUE becomes empty if the board's own items still have the data.
std::string find_stored(std::string_view option, std::string& value);

// Step 1: finds the VPD that the board must keep, and prints it. The VPD is in the unfinished mark or in the board's
// own VPD item.
std::string find_vpd_to_keep(std::vector<uint8_t>& item);

// Step 2: writes MARK into the package log, as the unfinished mark. If REPLACES_ALL is set, the package replaces all
// items of the board, so the other lines of the log are removed. If the log already has this mark, nothing is written,
// because a power failure during the write could destroy the mark.
std::string begin_package(const std::string& mark, bool replaces_all);

// Step 3: adds LINE to the package log. If the package contains a package log itself, BROUGHT is that log, and it
// replaces the board's log first. Step 5: removes the unfinished mark, unless KEEPS_MARK is set.
std::string end_package(const std::string& line, std::optional<formats::bytes> brought, bool keeps_mark, bool validate);
inline std::string finish_package() { return end_package("", {}, false, true); }

// Step 4: writes the VPD that the board must keep. If the package has written a VPD too, the firmware's version is
// taken from the package's VPD. Returns TCL_OK, or TCL_ERROR with a message as the result.
int restore_vpd(Tcl_Interp* interp, formats::bytes item);

// Does the same as `nvm pkgprg FILE -validate`, but if KEEPS_VPD is set, the board keeps its VPD. ADDRESSES has the
// form "FUNCTION,ADDRESS,..." and is stored in the unfinished mark. The caller must then write the addresses (step 4),
// and remove the unfinished mark (step 5).
int reprogram(Tcl_Interp* interp, Tcl_Obj* file, const std::string& addresses, bool keeps_vpd);

// Returns how the board's item or its directory entry differs from what was written, or an empty string.
std::string compare_with_board(const nvm_dir_entry_t& item, formats::bytes data);

// Returns a property of the package, or ABSENT if the package has no property of that type and size.
template <class Number> Number property_or(formats::bytes file, pkg_property type, Number absent) {
    formats::bytes value;
    return pkg_tlv_find(file, type, value) == sizeof(Number) ? formats::get<Number>(value) : absent;
}
std::vector<uint16_t> supported_devices(formats::bytes file); // empty if the package is for all devices

}
