// How a package gets onto a board, so that a board whose programming was interrupted doesn't pass:
//
// 1. The package is checked, and what the board is to keep is read: its addresses (-keep_mac) and its VPD (-keep_vpd).
//    If the board has an unfinished mark, they are taken from that.
// 2. The unfinished mark is written into the package log, before anything is erased. It stores what the board is to
//    keep, with a checksum.
// 3. The package's items are written, and then the package log names the package.
// 4. The board gets its addresses and its VPD: new ones, or those from the unfinished mark.
// 5. The unfinished mark is removed.
//
// A board with an unfinished mark fails until the same command has gone through all the steps. Another package can
// complete the board too if it replaces all items. Such a run must give the board its addresses and its VPD.
#include "formats/text.h"
#include "nvram/items.h"
#include "nvram/package.h"

namespace nvram {

namespace {

constexpr uint32_t least_room = 512;
constexpr uint32_t flash_sector = 4096; // a power failure in a longer write could take the unfinished mark

struct package_log {
    nvm_dir_entry_t entry;    // the directory entry for the next write
    std::string mark;         // the unfinished mark, or an empty string
    formats::log_lines lines; // all other lines
};

// Reads the package log. Returns an error message, or an empty string. If only the log is damaged, its directory entry
// is still filled in, so that a new log can be written.
std::string read_log(package_log& log) {
    log = {};
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return unreadable_directory;

    const nvm_dir_entry_t* const own = find_package_log(entries);
    log.entry = own ? *own : nvm_dir_entry_t{.type = NVM_TYPE_PKG_LOG};
    log.entry.length = std::max(log.entry.length, least_room);
    std::vector<uint8_t> data;
    if (own && read_item(*own, data) != 0) return damage_of_entry(*own);

    log.lines = formats::package_log_lines(data);
    if (const auto mark = std::ranges::find_if(log.lines, formats::is_unfinished_mark); mark != log.lines.end())
        log.mark = *mark;
    std::erase_if(log.lines, formats::is_unfinished_mark);
    return {};
}

// Writes the package log. The unfinished mark is its first line, so the mark stays in its place when lines are added or
// removed.
bool write_log(const package_log& log, bool validate) {
    const uint32_t room = log.mark.empty() ? log.entry.length : std::min(log.entry.length, flash_sector);
    std::vector<uint8_t> text = formats::package_log_of(log.mark, log.lines, room);
    // After a power failure, a new directory entry can point to the old text. So the new text is padded to the old
    // length, because the old text must not be cut short.
    text.resize(std::max<size_t>(text.size(), std::min(log.entry.data_length, room)));
    return nvm_write_item(log.entry, text) == 0 && (!validate || compare_with_board(log.entry, text).empty());
}

// Whether the board can still keep its addresses (OPTION is "-keep_mac") or its VPD ("-keep_vpd").
bool keeps(const std::string& mark, std::string_view option) {
    // Older versions of this tool didn't erase the board's items, and the unfinished mark had only the name of the
    // option.
    const std::string name = " " + std::string(option);
    const bool in_items = formats::contains(mark, name + " ") || formats::contains(mark, name + "\n");
    return in_items || !formats::stored_in_mark(mark, option).value_or("").empty();
}

}

// If a bit flips in an erased directory entry, the entry can look like a second package log, which is empty. So empty
// package logs are ignored.
const nvm_dir_entry_t* find_package_log(const formats::directory& entries) {
    const auto found = std::ranges::find_if(entries, [](const nvm_dir_entry_t& entry) {
        return is_package_log(entry) && formats::is_sound(entry) && entry.data_length > 0;
    });
    return found == entries.end() ? nullptr : &*found;
}

std::string board_mark() {
    package_log log;
    read_log(log);
    return log.mark;
}

std::string unfinished_package() {
    package_log log;
    if (const std::string complaint = read_log(log); !complaint.empty() || log.mark.empty()) return complaint;
    const std::string name(formats::trimmed(log.mark.substr(0, log.mark.find_first_of("\n-"))));
    const std::string again = formats::printable(name) + ": run the interrupted command again";
    const bool keeps_mac = keeps(log.mark, "-keep_mac"), keeps_vpd = keeps(log.mark, "-keep_vpd");
    if (keeps_mac || keeps_vpd)
        return again + format(", or -set_pkg (in a folder without start.tcl) with %s and %s.",
                              keeps_mac ? "-keep_mac" : "-set_mac", keeps_vpd ? "-keep_vpd" : "-set_vpd");
    // If a write has damaged the directory, the unfinished mark names no package, and there is no command to repeat.
    const bool has_command = !formats::unfinished_mark({}, {}).starts_with(name);
    return (has_command ? again + ". Or " : formats::printable(name) + ": ") + whole_board +
           ", and give it its addresses and its VPD.";
}

std::string find_stored(std::string_view option, std::string& value) {
    const std::string mark = board_mark();
    value = formats::stored_in_mark(mark, option).value_or("");
    if (mark.empty() || keeps(mark, option)) return {};
    return unfinished_package() + " " + std::string(option) + " isn't possible, because nothing was kept.";
}

std::string begin_package(const std::string& mark, bool replaces_all) {
    package_log log;
    const std::string complaint = read_log(log);
    if (log.entry.type == NVM_TYPE_UNUSED) return complaint;
    if (log.mark == mark) return {};
    if (mark.size() + least_room > flash_sector)
        return "The VPD is too large to be kept. To keep it, install the package with \"nvm pkginstall\".";

    const package_log before = log;
    const auto room = static_cast<uint32_t>(mark.size()) + least_room;
    if (replaces_all) log.lines.clear();
    log.mark = mark;
    log.entry.length = replaces_all ? room : std::max(log.entry.length, room);
    if (write_log(log, false) && board_mark() == mark) return {};
    write_log(before, false);
    return "The package log could not be written, and nothing else was changed. If that happens again, the NVRAM's "
           "directory must be erased, and the board loses its addresses and its VPD. With -fnvm, add -blank, "
           "and give the board its addresses, -sn, -devnrev and -vpd. With -set_pkg, type \"nvm blank\" first, and "
           "then add -set_mac and -set_vpd.";
}

std::string end_package(const std::string& line, std::optional<formats::bytes> brought, bool keeps_mark,
                        bool validate) {
    package_log log;
    if (std::string complaint = read_log(log); !complaint.empty()) return complaint;
    if (line.empty() && !brought && log.mark.empty()) return {};
    if (brought) {
        log.lines = formats::package_log_lines(*brought);
        std::erase_if(log.lines, formats::is_unfinished_mark);
        log.entry.length = std::max(static_cast<uint32_t>(brought->size()), least_room);
    }
    if (!line.empty()) log.lines.push_back(line);
    if (!keeps_mark) log.mark.clear();
    return write_log(log, validate) ? "" : "The items are programmed, but the package log could not be written.";
}

}
