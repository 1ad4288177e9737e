// What the subcommands that take a package share: its listing, and what an item's directive asks of the board.
#pragma once
#include "formats/nvram/package.h"

namespace nvram {

void print_package_summary(std::string_view name, formats::bytes file, std::span<const pkg_manifest_item_t> items);
void print_package_item(size_t number, const pkg_manifest_item_t& item); // NUMBER counts from 1

// Erases what is to be removed, and tells whether the item is to be programmed: a patch never is.
// 0, or the status of what failed.
int apply_directive(const pkg_manifest_item_t& item, bool& program);

// Items that are only to be created: where the board has one but damaged, it is neither taken for the board's own nor
// replaced. Then this tells what mends it; empty: there is no such item.
std::string find_damage(std::span<const pkg_manifest_item_t> items);

// The entry that an item of a package stands for; null: there is none.
const nvm_dir_entry_t* counterpart(const formats::directory& entries, const nvm_dir_entry_t& item);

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
