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

// What a board keeps when a package replaces all else. Its items are never erased, only renewed in their places.
struct own_items {
    std::vector<uint32_t> functions; // those that must have an address; none: no function keeps its own
    bool vpd = false;

    bool hold(const nvm_dir_entry_t& entry) const;

    // Puts the board's addresses and fields into the package's items. TCL_OK, or TCL_ERROR with a message.
    int renew(Tcl_Interp* interp, std::vector<uint8_t>& file, std::span<pkg_manifest_item_t> items) const;
};

// A board that a package has changed bears a mark until it is whole: the last line of its package log. The mark tells
// by the run's options what the board still has of its own, and so which runs can make it whole. Of a package in the
// place of all but what is KEPT; null: item by item, beside all else. NAMELESS: nothing there is the board's own.
std::string package_mark(formats::bytes file, const own_items* kept, bool nameless);

std::string board_mark(); // empty: it has none, or can't be asked

// What to say of a board with a mark; empty: it has none, or one that a run with the mark RUN ends.
std::string unfinished_package(std::string_view run = {});

// The board has got its own addresses and VPD, and bears no mark for them any more. Answers why it still may.
std::string end_nameless_mark();

// `begin` writes the mark, on a log that begins ANEW or on the board's own, and `end` puts LINE in its place; the
// package's own log, if it BROUGHT one, replaces the board's.
struct package_log {
    std::string mark;
    bool validate;         // what `end` has written
    bool nameless = false; // `end` leaves the mark of such a board

    bool begin(bool anew) const;
    bool end(const std::string& line, const pkg_manifest_item_t* brought, formats::bytes data) const;
};

// `nvm pkgprg FILE -validate`, but for these items.
int reprogram(Tcl_Interp* interp, Tcl_Obj* file, const own_items& kept);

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
