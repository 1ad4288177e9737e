#include "nvram/undo.h"
#include "formats/nvram/undo.h"
#include "host/console.h"
#include "nvram/items.h"
#include "shell/print.h"
#include <cstdio>
#include <fstream>

namespace nvram {

namespace {

using formats::bytes, formats::undo_record;

std::optional<undo_record> load(const std::string& name) {
    std::ifstream stream(name, std::ios::binary);
    return formats::parse_undo(std::vector<uint8_t>(std::istreambuf_iterator<char>(stream), {}));
}

int take_back(const nvm_dir_entry_t& entry, uint16_t slot, const undo_record& record) {
    const bool was_new = record.before.empty();
    std::vector<uint8_t> now(record.before.size());
    if (const int status = nvm_read_region(entry.offset, now)) return status;
    if (was_new ? entry.checksum != record.new_checksum : !record.explains(now)) return 0;

    say("NVRAM item %s was left incomplete. Undoing that write.\n", formats::item_name(entry).c_str());
    const host::hold_ctrl_c with_its_file;
    const int status = was_new ? nvm_erase_dir_entry(slot) : nvm_write_item(entry, record.before);
    if (status == 0) std::remove(undo_name(entry).c_str());
    return status;
}

int mend(const nvm_dir_entry_t& entry, uint16_t slot, const undo_record& record) {
    std::vector<uint8_t> data;
    if (const int status = read_item(entry, data)) return status;
    if (!formats::has_checksum(entry, data)) return take_back(entry, slot, record);
    if (!record.before.empty()) return 0;

    // The file of a new item can't tell one board from another, so it mustn't outlive its use. Nor may a twin be
    // erased: it is either an erased item that lay in this place, or another board's own.
    if (record.is_twin_of(data)) {
        say("Warning: NVRAM item %s isn't what an interrupted write was to leave. If that write was to this board,\n"
            "erase the item (see \"nvm dir\") and write it again.\n",
            formats::item_name(entry).c_str());
    }
    std::remove(undo_name(entry).c_str());
    return 0;
}

}

std::string undo_name(const nvm_dir_entry_t& item) {
    return format("%s_%u.undo", nvm_dir_type_name(item.type).c_str(), item.ordinal);
}

int write_undoably(const std::string& name, bytes before, bytes after, const std::function<int()>& write) {
    const host::hold_ctrl_c with_its_file;
    std::ofstream(name, std::ios::binary) << formats::text_in(formats::build_undo(before, after));
    const int status = write();
    if (status == 0) std::remove(name.c_str());
    return status;
}

std::optional<std::vector<uint8_t>> before_tear(const std::string& name, bytes now) {
    const std::optional<undo_record> record = load(name);
    if (!record || !record->explains(now)) return {};
    return record->before;
}

int change_item(const formats::directory& entries, const nvm_dir_entry_t& item, bytes data) {
    std::vector<uint8_t> before;
    if (const nvm_dir_entry_t* const old = formats::find_entry(entries, item.type, item.ordinal)) {
        if (const int status = read_item(*old, before)) return status;
    }
    return write_undoably(undo_name(item), before, data, [&] { return nvm_write_item(item, data); });
}

int fetch_mended(formats::directory& entries) {
    if (const int status = nvm_fetch_dir_entries(entries)) return status;

    bool outdated = false;
    for (uint16_t slot = 0; slot < entries.size(); ++slot) {
        const nvm_dir_entry_t& entry = entries[slot];
        if (entry.type == NVM_TYPE_UNUSED || !formats::is_sound(entry)) continue;
        const std::optional<undo_record> record = load(undo_name(entry));
        if (!record) continue;
        if (const int status = mend(entry, slot, *record)) return status;
        outdated = true;
    }
    return outdated ? nvm_fetch_dir_entries(entries) : 0;
}

}
