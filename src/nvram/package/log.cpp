// The package log on the board: see formats/nvram/package.h.
#include "formats/text.h"
#include "nvram/items.h"
#include "nvram/package.h"

using formats::log_lines;

namespace nvram {

namespace {

constexpr uint32_t least_room = 512;

// In a mark: the option that alone goes on with it, and those by which the board still keeps what is its own.
constexpr std::string_view installed = " -fnvm_pkginstall";
constexpr struct {
    std::string_view option, what;
} keeping[] = {{" -keep_mac", "its addresses"}, {" -keep_vpd", "its VPD"}};

// Answers why it can't be read. ENTRY is for the next write.
std::string read_log(log_lines& lines, nvm_dir_entry_t& entry) {
    formats::directory entries;
    std::vector<uint8_t> data;
    if (nvm_fetch_dir_entries(entries) != 0) return unreadable_directory;

    const nvm_dir_entry_t* own = formats::find_entry(entries, NVM_TYPE_PKG_LOG, 0);
    if (own && !formats::is_sound(*own)) own = nullptr;
    entry = renewed(entries, NVM_TYPE_PKG_LOG, 0);
    entry.length = std::max(own ? own->length : 0, least_room);
    entry.data_length = own ? own->data_length : 0;
    if (own && read_item(*own, data) != 0) return damage_of_entry(*own);
    lines = formats::package_log_lines(data);
    return {};
}

std::string mark_in(const log_lines& lines) {
    return !lines.empty() && formats::is_package_mark(lines.back()) ? lines.back() : "";
}

// Whether a run with the mark RUN makes a board with the mark FOUND whole, or as whole as it was.
bool ends(std::string_view run, std::string_view found) {
    const bool takes_it = !formats::contains(run, installed) || found == formats::nameless_mark;
    const auto may_keep = [&](const auto& own) {
        return !formats::contains(run, own.option) || formats::contains(found, own.option);
    };
    return run == found || (takes_it && std::ranges::all_of(keeping, may_keep));
}

std::string remedy_of(std::string mark) {
    mark.pop_back();
    std::string text = formats::printable(mark.substr(0, mark.find(" -"))) + ": ";
    std::string lost, kept;
    for (const auto& [option, what] : keeping) {
        if (formats::contains(mark, option)) {
            kept += option;
        } else {
            lost += (lost.empty() ? "" : ", ") + std::string(what);
        }
    }
    if (lost.empty() && formats::contains(mark, installed)) text += "install it again, with -fnvm_pkginstall, or ";
    text += whole_board;
    if (!lost.empty()) text += ", and give anew what it has lost: " + lost;
    return text + (kept.empty() ? "." : own_kept_by(kept));
}

}

std::string package_mark(formats::bytes file, const own_items* kept, bool nameless) {
    std::string options(kept ? "" : installed);
    if (kept ? !kept->functions.empty() : !nameless) options += keeping[0].option;
    if (kept ? kept->vpd : !nameless) options += keeping[1].option;
    return formats::package_log_mark(file, options);
}

bool package_log::begin(bool anew) const {
    log_lines lines;
    nvm_dir_entry_t entry = {};
    read_log(lines, entry);              // a damaged log is written anew
    if (entry.length == 0) return false; // but not where the directory can't be read
    if (mark_in(lines) == mark) return true;

    if (anew) lines.clear();
    lines.push_back(mark);
    std::vector<uint8_t> text = formats::package_log_of(lines, entry.length);
    text.resize(std::max<size_t>(text.size(), entry.data_length)); // a write cut behind its entry leaves an older mark
    return nvm_write_item(entry, text) == 0;
}

bool package_log::end(const std::string& line, const pkg_manifest_item_t* brought, formats::bytes data) const {
    log_lines lines;
    nvm_dir_entry_t entry;
    if (!read_log(lines, entry).empty()) return false;
    if (brought) {
        lines = formats::package_log_lines(data);
        entry.length = std::max(brought->entry.length, least_room);
    }
    std::erase_if(lines, formats::is_package_mark);
    if (!line.empty()) lines.push_back(line);
    if (nameless) lines.emplace_back(formats::nameless_mark);
    if (!lines.empty()) {
        const std::vector<uint8_t> text = formats::package_log_of(lines, entry.length);
        return nvm_write_item(entry, text) == 0 && (!validate || compare_with_board(entry, text).empty());
    }
    uint16_t slot; // the board had no log
    return nvm_find_dir_index(NVM_TYPE_PKG_LOG, 0, slot) == 0 && nvm_erase_dir_entry(slot) == 0;
}

std::string board_mark() {
    log_lines lines;
    nvm_dir_entry_t entry;
    read_log(lines, entry);
    return mark_in(lines);
}

std::string end_nameless_mark() {
    log_lines lines;
    nvm_dir_entry_t entry;
    const std::string complaint = read_log(lines, entry);
    if (!complaint.empty() || mark_in(lines) != formats::nameless_mark) return complaint;
    return package_log{{}, true}.end("", nullptr, {}) ? "" : "The package log could not be written.";
}

std::string unfinished_package(std::string_view run) {
    log_lines lines;
    nvm_dir_entry_t entry;
    const std::string complaint = read_log(lines, entry);
    const bool replaces_all = !run.empty() && !formats::contains(run, installed); // and the log with it
    if (!complaint.empty()) return replaces_all ? "" : complaint;
    const std::string found = mark_in(lines);
    return found.empty() || (!run.empty() && ends(run, found)) ? "" : remedy_of(found);
}

}
