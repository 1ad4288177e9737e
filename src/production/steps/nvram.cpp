// What the steps that write the NVRAM leave there.
#include "nvram/items.h"
#include "production/steps.h"

using namespace production;
using formats::directory, formats::find_entry;

namespace {

bool is_item(const nvm_dir_entry_t& entry) { return entry.type != NVM_TYPE_UNUSED; }

// A write may drop an item's flags, but with a new one the next package would take it for another item.
bool has_new_flags(const nvm_dir_entry_t& item, const directory& before) {
    const nvm_dir_entry_t* const old = find_entry(before, item.type, item.ordinal);
    return item.ext & ~(old ? old->ext : 0) || item.attr & ~(old ? old->attr : 0);
}

bool fetch(directory& entries) {
    if (nvm_fetch_dir_entries(entries) == 0) return true;
    warn("%s\n", nvram::unreadable_directory);
    return false;
}

next check_items(board& board) {
    directory entries;
    if (!fetch(entries)) return board.fail_or_go_on(code::nvram_image);

    next then = next::step;
    std::vector<uint8_t> data;
    for (const nvm_dir_entry_t& item : entries) {
        const std::string damage = is_item(item) ? nvram::read_whole(entries, item, data) : "";
        if (damage.empty()) continue;
        warn("%s\n", damage.c_str());
        then = board.fail_or_go_on(code::nvram_image);
    }
    return then;
}

}

bool production::keeps_items(const std::function<void()>& write) {
    directory before, after;
    if (!fetch(before)) return false;
    write();
    if (!fetch(after)) return false;

    const auto is_kept = [&](const nvm_dir_entry_t& item) {
        return !is_item(item) || find_entry(after, item.type, item.ordinal);
    };
    const auto gains_flags = [&](const nvm_dir_entry_t& item) { return is_item(item) && has_new_flags(item, before); };
    if (std::ranges::all_of(before, is_kept) && std::ranges::none_of(after, gains_flags)) return true;
    warn("The write has damaged the NVRAM's directory: program the whole board anew, with -fnvm.\n");
    return false;
}

// After the tests, which write the NVRAM too.
next production::check_nvram(board& board) {
    const batch_options_t& options = board.options;
    const bool wrote = !options.image.empty() || !options.package.empty() || !board.macs.empty() || options.vpd;
    return wrote ? on_each_adapter(board, check_items) : next::step;
}
