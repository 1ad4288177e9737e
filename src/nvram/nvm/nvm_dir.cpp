// nvm dir, erase, crc and cfgchk: show the directory of the NVRAM, and show, check, repair or erase its items.
#include "device/device.h"
#include "formats/crc.h"
#include "formats/nvram/version.h"
#include "nvram/directory.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include <iterator>
#include <utility>

using nvram::unreadable_item, shell::args;

namespace {

constexpr char invalid_index[] = " Invalid Dir index.";

// An item of the NVRAM, with its number in the list that the tool prints, and its slot in the directory. The numbers
// begin with 1. The slots begin with 0, and empty slots count too.
struct listed : nvm_dir_entry_t {
    uint16_t slot;
    uint32_t number;
};

bool fetch_items(Tcl_Interp* interp, std::vector<listed>& items) {
    formats::directory entries;
    if (!nvram::fetch(interp, entries)) return false;

    uint32_t number = 0;
    for (uint16_t slot = 0; slot < entries.size(); ++slot) {
        if (entries[slot].type != NVM_TYPE_UNUSED) items.push_back({entries[slot], slot, ++number});
    }
    return true;
}

bool fetch_numbered(Tcl_Interp* interp, uint32_t number, listed& item) {
    std::vector<listed> items;
    if (!fetch_items(interp, items)) return false;
    if (number == 0 || number > items.size()) {
        shell::fail(interp, invalid_index);
        return false;
    }
    item = items[number - 1];
    return true;
}

std::string name_of(const listed& item) {
    return format("%2u %-8s", item.number, nvm_dir_type_name(item.type).c_str());
}

std::string lengths_of(const listed& item) { return format("%06x(%06x) ", item.data_length, item.length); }

// Returns the version of the last package in the package log. The string is empty if the log names no package. Returns
// nothing if the log can't be read.
std::optional<std::string> package_version(const nvm_dir_entry_t& entry) {
    std::vector<uint8_t> log;
    std::string text;
    if (nvram::read_item(entry, log) != 0) return {};
    return pkg_get_item_version_string(entry.type, log, 0, entry.attr, text) == pkg_ok ? text : "";
}

std::optional<std::string> version_column(const listed& item) {
    if (item.type != NVM_TYPE_PKG_LOG) return formats::listed_version(item, nvram::reader_of(item));

    const auto text = package_version(item);
    return text && text->empty() ? formats::version_text({}) : text;
}

// Returns the offset at which the item ends. If the chip has secure boot, there is a second master block and a second
// directory at 1 MiB. If the item ends at 1 MiB, this returns the end of the second directory, so that its space isn't
// shown as free.
uint64_t end_of(const listed& item, bool boots_securely) {
    constexpr uint32_t second_start = 0x100000, second_end = 0x103000;
    const uint64_t end = uint64_t{item.offset} + item.length;
    return boots_securely && end == second_start ? second_end : end;
}

// Prints all items. If TOTAL, the size of the NVRAM, is given, the items are sorted by their offsets, and the free gaps
// between them are shown.
int print_listing(Tcl_Interp* interp, std::vector<listed> items, std::optional<uint32_t> total) {
    const bool boots_securely = std::ranges::count(items, NVM_TYPE_SBI, &listed::type) > 0;
    if (total) std::ranges::stable_sort(items, {}, &listed::offset);

    std::string text = "    Type    Ordinal NVM Offset   Image Len      Version     Host Attr\n"
                       "== ======== ======= ========== ============== =========== =============\n";
    for (size_t i = 0; i < items.size(); ++i) {
        const listed& item = items[i];
        const auto version = version_column(item);
        if (!version)
            return shell::fail(interp, item.type == NVM_TYPE_PKG_LOG ? "PkgLog: Get NVM Entry failed."
                                                                     : "iBoot: Get NVM Entry failed.");
        text += name_of(item) + format(" %02d      0x%08x ", item.ordinal, item.offset) + lengths_of(item) + *version +
                "\n";
        if (!total) continue;

        const uint64_t end = end_of(item, boots_securely), next = i + 1 < items.size() ? items[i + 1].offset : *total;
        if (end < next) text += format("   (free)           0x%08lx        %06lx\n", end, next - end);
    }
    shell::print(text);
    return TCL_OK;
}

int clean_up(Tcl_Interp* interp) {
    constexpr char no_header[] = "Get Dir Header failed.";
    constexpr uint32_t most_entries = 50; // a larger directory isn't cleaned up
    uint32_t count = 0, entry_length = 0;
    if (nvm_get_dir_info(count, entry_length) != 0) return shell::fail(interp, no_header);
    if (count > most_entries || entry_length != sizeof(nvm_dir_entry_t)) {
        say("entries = %u entry_length =%u\n", count, entry_length);
        return shell::fail(interp, no_header);
    }
    formats::directory entries, kept;
    if (!nvram::fetch(interp, entries)) return TCL_ERROR;
    std::ranges::copy_if(entries, std::back_inserter(kept),
                         [](const nvm_dir_entry_t& entry) { return entry.type != NVM_TYPE_UNUSED; });
    if (kept.size() == entries.size()) return shell::answer(interp, "No Dir Header cleanup necessary.");

    const std::string remark = dg_get_no_pci_mode() || nvram::unlock(interp) ? "" : Tcl_GetStringResult(interp);
    if (const std::string complaint = nvram::write_directory(entries, kept); !complaint.empty())
        return shell::fail(interp, remark + "Dir Header cleanup failed: " + complaint);
    return shell::answer(interp, remark + "Dir Header cleanup complete.");
}

uint32_t content_of(const listed& item, formats::bytes data) {
    const bool has_own = formats::ends_with_crc(item.type) && item.type != NVM_TYPE_IBOOT && data.size() >= 4;
    return has_own ? formats::get<uint32_t>(data, data.size() - 4) : item.checksum;
}

std::string verdict(const listed& item, formats::bytes data) {
    const uint32_t computed = formats::crc32(data), content = content_of(item, data);
    if (data.empty() || item.attr & nvm_attr_no_checksum) return format("%08x OK\n", computed);
    if (computed != item.checksum) return format("%08X Mismatch\n", computed);
    return content == computed ? format("%08x OK\n", computed) : format("%08x OK(%08x)\n", computed, content);
}

int check_all(Tcl_Interp* interp) {
    std::vector<listed> items;
    if (!fetch_items(interp, items)) return TCL_ERROR;

    std::string text = "     Type   Ordinal NVM Offset    Image Len   Content  Computed  Result\n"
                       "== ======== ======= ========== ============== ======== ======== ============\n";
    for (const listed& item : items) {
        std::vector<uint8_t> data;
        if (item.length != 0 && nvram::read_item(item, data) != 0) return shell::fail(interp, unreadable_item);
        text += name_of(item) + format(" %02x      0x%08x ", item.ordinal, item.offset) + lengths_of(item) +
                format("%08x ", item.checksum) + verdict(item, data);
    }
    shell::print(text);
    return TCL_OK;
}

// Prints the checksums of an item. If the item ends with a CRC, but doesn't match its checksum in the directory, it is
// written again, because the firmware then computes a new checksum. With FIX, a wrong CRC at the item's end is
// corrected first.
int repair(Tcl_Interp* interp, const listed& item, bool fix) {
    std::vector<uint8_t> data;
    if (nvram::read_item(item, data) != 0) return shell::fail(interp, unreadable_item);

    const bool writable = formats::ends_with_crc(item.type) && data.size() >= 4;
    const bool resealed = writable && fix && !formats::is_sealed(data);
    if (resealed) formats::seal(data);
    const uint32_t computed = formats::crc32(data);
    const bool matches = computed == item.checksum;
    if ((resealed || (writable && !matches)) && nvm_write_item(item, data) != 0)
        return shell::fail(interp, "FW program failed.");

    std::string result = matches || writable ? "OK" : "Mismatch";
    if (writable && fix) result = "Fixed";
    const uint32_t last = formats::get<uint32_t>(data, data.size() - 4);
    if (writable && !fix && last != computed) result += format("(%08x)", last);

    shell::print("   Type     Ordinal Offset    Image Len   Content  Computed  Result\n"
                 "== ======== ======= ====== ============== ======== ======== ========\n" +
                 name_of(item) + format(" %04x   %06x ", item.ordinal, item.offset) + lengths_of(item) +
                 format("%08x %08X %s\n", item.checksum, computed, result.c_str()));
    return TCL_OK;
}

struct keyword {
    std::string_view name;
    nvm_type type;
};
constexpr keyword keywords[] = {
    {"cfw", NVM_TYPE_CFW}, {"cfw2", NVM_TYPE_CFW2},    {"cfwp", NVM_TYPE_CFWP}, {"sit", NVM_TYPE_PKG_LOG},
    {"srt", NVM_TYPE_SRT}, {"sbi", NVM_TYPE_SBI},      {"qcm", NVM_TYPE_QCM},   {"iscsi", NVM_TYPE_IBOOT},
    {"qba", NVM_TYPE_QBA}, {"pciecrc", NVM_TYPE_PCIE},
};

// Returns the version that `nvm cfgchk` prints for an item. The string is empty if the item has no version. Returns
// nothing if the item can't be read.
std::optional<std::string> checked_version(const listed& item) {
    if (item.type == NVM_TYPE_PCIE) return format("%08x", item.checksum);
    if (item.type == NVM_TYPE_PKG_LOG) {
        const auto text = package_version(item);
        if (!text) return {};
        return text->empty() ? formats::version_text({}) : *text + "\n";
    }
    const formats::item_reader read = nvram::reader_of(item);
    if (item.type == NVM_TYPE_SBI || item.type == NVM_TYPE_QBA) {
        const auto text_of = item.type == NVM_TYPE_SBI ? nvm_format_trailer_version : nvm_format_rom_trailer_version;
        const std::string text = text_of(formats::read_trailer(item.data_length, read));
        if (nvm_version_text_valid(text)) return text + "\n";
        if (item.type == NVM_TYPE_SBI) return "";
    }
    const auto numbers = formats::read_version(item.type, read);
    return numbers ? std::optional(formats::version_text(*numbers)) : std::nullopt;
}

}

int tcl_al_nvm_dir_cmd(Tcl_Interp* interp, args words) {
    if (std::ranges::count(words, "cleanup", shell::view) > 0) return clean_up(interp);

    std::vector<listed> items;
    std::optional<uint32_t> total;
    if (!fetch_items(interp, items)) return TCL_ERROR;
    if (std::ranges::count(words, "-show_free", shell::view) > 0 && nvram::size(total.emplace()) != 0)
        return shell::fail(interp, nvram::no_size);
    return print_listing(interp, std::move(items), total);
}

int tcl_al_nvm_erase_cmd(Tcl_Interp* interp, args words) {
    uint32_t number;
    listed item;
    if (!shell::number(nullptr, words[0], number)) return shell::fail(interp, "Invalid Dir index.");
    if (!fetch_numbered(interp, number, item)) return TCL_ERROR;
    if (nvm_erase_dir_entry(item.slot) != 0) {
        say("NVRAM item %s may be erased all the same. Then %u is the number of the next item: check with \"nvm "
            "dir\".\n",
            formats::item_name(item).c_str(), number);
        return shell::fail(interp, "Dir Entry Erase failed.");
    }
    if (item.type == NVM_TYPE_VPD) nvram::set_vpd_present(interp, false);
    return TCL_OK;
}

int tcl_al_nvm_crc_cmd(Tcl_Interp* interp, args words) {
    if (words.empty()) return check_all(interp);

    const std::string_view how = words.size() == 2 ? shell::view(words[0]) : "";
    if (how != "-fix" && how != "-show") return shell::fail_args(interp, "nvm crc -fix Index#, -show Index#");

    uint32_t number;
    listed item;
    if (!shell::number(nullptr, words[1], number)) return shell::fail(interp, invalid_index);
    return fetch_numbered(interp, number, item) ? repair(interp, item, how == "-fix") : TCL_ERROR;
}

int tcl_al_nvm_cfgchk_cmd(Tcl_Interp* interp, args words) {
    std::vector<listed> items;
    if (!fetch_items(interp, items)) return TCL_ERROR;

    const auto wanted = std::ranges::find(keywords, shell::view(words[0]), &keyword::name);
    if (wanted == std::end(keywords)) {
        std::string names;
        for (const keyword& known : keywords) names += " " + std::string(known.name);
        say("Unknown name. These are known:%s\n", names.c_str());
        return shell::answer(interp, "");
    }
    for (const listed& item : items) {
        if (item.type != wanted->type) continue;

        const auto text = checked_version(item);
        if (!text) return shell::fail(interp, unreadable_item);
        if (!text->empty()) return shell::answer(interp, *text);
    }
    return shell::answer(interp, "");
}
