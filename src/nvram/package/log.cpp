// The package log on the board: see formats/nvram/package.h.
#include "nvram/items.h"
#include "nvram/package.h"
#include <functional>

using formats::log_lines;

namespace nvram {

namespace {

constexpr uint32_t least_room = 512;

bool read_log(log_lines& lines, nvm_dir_entry_t& entry) {
    formats::directory entries;
    std::vector<uint8_t> data;
    if (nvm_fetch_dir_entries(entries) != 0) return false;

    const nvm_dir_entry_t* const own = formats::find_entry(entries, NVM_TYPE_PKG_LOG, 0);
    entry = renewed(entries, NVM_TYPE_PKG_LOG, 0);
    entry.length = std::max(own && formats::is_sound(*own) ? own->length : 0, least_room);
    if (own && formats::is_sound(*own) && read_item(*own, data) != 0) return false;
    lines = formats::package_log_lines(data);
    return true;
}

bool write_log(const log_lines& lines, const nvm_dir_entry_t& entry, bool validate) {
    const std::vector<uint8_t> text = formats::package_log_of(lines, entry.length);
    return nvm_write_item(entry, text) == 0 && (!validate || compare_with_board(entry, text).empty());
}

}

bool package_log::begin(bool anew) const {
    log_lines lines;
    nvm_dir_entry_t entry;
    if (!read_log(lines, entry)) return false;
    if (anew) lines.clear();
    std::erase(lines, mark);
    lines.push_back(mark);
    return write_log(lines, entry, validate && !anew); // the old directory may be damaged: all else in it goes
}

bool package_log::end(const std::string& line, const pkg_manifest_item_t* brought, formats::bytes data) const {
    log_lines lines;
    nvm_dir_entry_t entry;
    if (!read_log(lines, entry)) return false;
    if (brought) {
        const log_lines told = formats::package_log_lines(data);
        std::erase_if(lines, std::not_fn(formats::is_package_mark));
        lines.insert(lines.begin(), told.begin(), told.end());
        entry.length = std::max(brought->entry.length, least_room);
    }
    std::erase(lines, mark);
    if (!line.empty()) lines.push_back(line);
    if (!lines.empty()) return write_log(lines, entry, validate);

    uint16_t slot; // the board had no log
    return nvm_find_dir_index(NVM_TYPE_PKG_LOG, 0, slot) == 0 && nvm_erase_dir_entry(slot) == 0;
}

std::string unfinished_package() {
    log_lines lines;
    nvm_dir_entry_t entry;
    if (!read_log(lines, entry)) return unreadable_directory;
    if (lines.empty() || !formats::is_package_mark(lines.back())) return {};
    lines.back().pop_back();
    return lines.back() +
           ": it was begun, and didn't come to its end. Program it again, with -fnvm, -fnvm_pkginstall or -set_pkg.";
}

}
