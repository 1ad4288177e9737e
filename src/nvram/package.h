// What the subcommands that take a package share: its listing, and what an item's directive asks of the board.
#pragma once
#include "formats/nvram/package.h"
#include <tcl.h>

namespace nvram {

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items);
void print_package_item(size_t number, const pkg_manifest_item_t& item); // NUMBER counts from 1

// Erases what is to be removed, and tells whether the item is to be programmed: a patch never is. Answers why it can't;
// so too when the item is only to be created, and the board's own is damaged.
std::string apply_directive(const pkg_manifest_item_t& item, bool& program);

// The entry that an item of a package stands for; null: there is none.
const nvm_dir_entry_t* counterpart(const formats::directory& entries, const nvm_dir_entry_t& item);

// The first entry that has no item in a place of its own, as after a bit has flipped in the directory; null: none.
const nvm_dir_entry_t* find_stray(const formats::directory& entries);
std::string damaged_entry(const nvm_dir_entry_t& entry); // what to say of it

// What a board keeps when a package replaces all else. Its items are never erased, only renewed in their places.
struct own_items {
    std::vector<uint32_t> functions; // those that must have an address; none: no function keeps its own
    bool vpd = false;

    bool hold(const nvm_dir_entry_t& entry) const;

    // Puts the board's addresses and fields into the package's items. TCL_OK, or TCL_ERROR with a message.
    int renew(Tcl_Interp* interp, std::vector<uint8_t>& file, std::span<pkg_manifest_item_t> items) const;
};

// `nvm pkgprg FILE -validate`, but for these items.
int reprogram(Tcl_Interp* interp, Tcl_Obj* file, const own_items& kept);

inline bool brings_data(const pkg_manifest_item_t& item) { return item.directive < pkg_action::remove; }

// How the board's item and its directory entry differ from what was written; empty: they don't.
std::string compare_with_board(const nvm_dir_entry_t& item, formats::bytes data);

// The same of an item that a command has written, as `nvm cfg` and `vpd write` do: the checksum stands for its data.
std::string check_item(uint16_t type, uint16_t ordinal);

// ABSENT without a property of that size.
template <class Number> Number property_or(formats::bytes file, pkg_property type, Number absent) {
    formats::bytes value;
    return pkg_tlv_find(file, type, value) == sizeof(Number) ? formats::get<Number>(value) : absent;
}
std::vector<uint16_t> supported_devices(formats::bytes file); // empty: any

}
