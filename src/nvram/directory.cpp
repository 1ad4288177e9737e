#include "nvram/directory.h"
#include "host/console.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "shell/print.h"
#include "shell/util.h"

namespace nvram {

namespace {

bool have_one_name(const nvm_dir_entry_t& a, const nvm_dir_entry_t& b) {
    return a.type == b.type && a.ordinal == b.ordinal && a.ext == b.ext;
}

// Whether two entries have the same name, or use the same part of the NVRAM. Only the firmware's own logs may have the
// same name. If the type and the ordinal are the same, the part of the NVRAM isn't compared.
bool are_in_conflict(const nvm_dir_entry_t& a, const nvm_dir_entry_t& b) {
    if (a.type == b.type && a.ordinal == b.ordinal) return a.ext == b.ext && !formats::is_firmware_log(a.type);
    return ranges_overlap(a.offset, a.length, b.offset, b.length);
}

bool is_item(const nvm_dir_entry_t& entry) { return entry.type != NVM_TYPE_UNUSED; }

bool is_damaged(const formats::directory& before, const formats::directory& after) {
    const auto is_lost = [&](const nvm_dir_entry_t& item) { return is_ours(item) && !counterpart(after, item); };
    const auto has_new_flags = [&](const nvm_dir_entry_t& item) {
        const nvm_dir_entry_t* const old = counterpart(before, item);
        return is_ours(item) && (old ? item.attr != old->attr : (item.ext | item.attr) != 0);
    };
    return find_stray(after) || std::ranges::any_of(before, is_lost) || std::ranges::any_of(after, has_new_flags);
}

std::string no_firmware() {
    return format("The NVRAM has no firmware. Leave the computer switched on, and %s.", whole_board);
}

std::string damage_of_new(const formats::directory& before, const formats::directory& after) {
    std::vector<uint8_t> data;
    for (const nvm_dir_entry_t& item : after) {
        if (!is_ours(item) || std::ranges::count(before, item)) continue;
        const std::string damage = read_whole(after, item, data);
        if (damage.empty()) continue;
        return item.type == NVM_TYPE_VPD ? "The VPD on the board differs from what was written." : damage;
    }
    return {};
}

}

bool is_ours(const nvm_dir_entry_t& entry) { return is_item(entry) && !formats::is_firmware_log(entry.type); }

const nvm_dir_entry_t* counterpart(const formats::directory& entries, const nvm_dir_entry_t& item) {
    const auto found =
        std::ranges::find_if(entries, [&](const nvm_dir_entry_t& entry) { return have_one_name(entry, item); });
    return found == entries.end() ? nullptr : &*found;
}

nvm_dir_entry_t renewed(const formats::directory& entries, uint16_t type, uint16_t ordinal) {
    const nvm_dir_entry_t* const old = formats::find_entry(entries, type, ordinal);
    return old ? nvm_dir_entry_t{type, ordinal, old->ext, old->attr} : nvm_dir_entry_t{type, ordinal};
}

const nvm_dir_entry_t* find_stray(const formats::directory& entries) {
    for (const nvm_dir_entry_t& entry : entries) {
        const auto is_in_its_way = [&](const nvm_dir_entry_t& other) {
            return &other != &entry && is_item(other) && are_in_conflict(entry, other);
        };
        if (!is_item(entry)) continue;
        if (!formats::is_sound(entry) || std::ranges::any_of(entries, is_in_its_way)) return &entry;
    }
    return nullptr;
}

std::string damage_of_entry(const nvm_dir_entry_t& stray) {
    std::string stored;
    // If the damaged entry belongs to the configuration or to the VPD, the board can't keep both its addresses and its
    // VPD. `nvm cfg` returns the addresses only if it can read all configuration blocks.
    const bool is_own = formats::is_configuration(stray.type) || stray.type == NVM_TYPE_VPD;
    const bool keeps = !is_own && (is_package_log(stray) || find_stored("-keep_mac", stored).empty());
    return "Directory entry of " + formats::item_name(stray) + " is damaged: " + whole_board +
           (keeps ? "; -set_pkg -keep_mac -keep_vpd keeps its addresses and its VPD."
                  : ", and give it its addresses and its VPD.");
}

bool has_firmware(const formats::directory& entries) {
    return std::ranges::any_of(entries, [](const nvm_dir_entry_t& entry) {
        return entry.type == NVM_TYPE_CFW || entry.type == NVM_TYPE_CFW2 || entry.type == NVM_TYPE_SRT ||
               entry.type == NVM_TYPE_CRT;
    });
}

std::string damage_of_directory(const formats::directory& entries) {
    // Returns true for items of the firmware, and for items that are installed together with it.
    const auto is_firmware = [](const nvm_dir_entry_t& entry) {
        return is_item(entry) && entry.type != NVM_TYPE_FCFG && entry.type != NVM_TYPE_VPD &&
               entry.type != NVM_TYPE_PKG_LOG;
    };
    if (std::ranges::none_of(entries, is_firmware)) return no_firmware();
    const nvm_dir_entry_t* const stray = find_stray(entries);
    return stray ? damage_of_entry(*stray) : "";
}

// The whole directory is written in one request, because each write erases the whole sector first.
std::string write_directory(const formats::directory& entries, const formats::directory& changed) {
    formats::directory there(entries.size()), now;
    if (nvm_raw_read(nvm_dir_offset + sizeof(nvm_dir_header_t), formats::bytes_of_row(there)) != 0 || there != entries)
        return format("this NVRAM's directory isn't at 0x%x.", nvm_dir_offset);

    std::vector<uint8_t> image;
    formats::put(image, formats::directory_header(static_cast<uint32_t>(changed.size())));
    formats::append(image, formats::bytes_of_row(changed));
    const host::hold_ctrl_c whole_directory;
    const bool written = write_raw(nvm_dir_offset, image) == 0 && nvm_fetch_dir_entries(now) == 0 && now == changed;
    return written ? "" : "check with \"nvm dir\" whether an item is missing.";
}

std::string damage_of_items() {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return unreadable_directory;

    std::string text;
    const auto note = [&](const std::string& damage) {
        if (!damage.empty()) text += (text.empty() ? "" : "\n") + damage;
    };
    if (!has_firmware(entries)) note(no_firmware());
    if (const nvm_dir_entry_t* const stray = find_stray(entries)) note(damage_of_entry(*stray));
    std::vector<uint8_t> data;
    for (const nvm_dir_entry_t& item : entries) note(is_ours(item) ? read_whole(entries, item, data) : "");
    return text;
}

std::string write_and_check_items(const std::function<void()>& write) {
    formats::directory before, after;
    if (nvm_fetch_dir_entries(before) != 0) return unreadable_directory;
    if (std::string damage = damage_of_directory(before); !damage.empty()) return damage;
    write();
    if (nvm_fetch_dir_entries(after) != 0) return unreadable_directory;
    if (!is_damaged(before, after)) return damage_of_new(before, after);

    // A later check couldn't find a wrong name or a wrong flag. So the board gets an unfinished mark, and fails until
    // it is programmed again. If the board already has an unfinished mark, that mark stays, because it says more.
    if (board_mark().empty()) begin_package(formats::unfinished_mark({}, {}), false);
    return format("The write has damaged the NVRAM's directory. Write down the board's addresses and its VPD, %s, and "
                  "give them to the board again.",
                  whole_board);
}

}
