// nvm pkgprg and nvm pkginstall: a package in place of all that the NVRAM holds, or item by item beside it.
#include "host/console.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/util.h"
#include <iterator>
#include <numeric>

namespace {

using shell::args;

enum class mode { program, install };

struct job {
    Tcl_Interp* interp;
    ::mode mode;
    bool validate = false, reset = true, check_ids = true;
    bool nameless = false; // the board is still to get its own addresses or VPD
    nvram::own_items kept;

    std::vector<uint8_t> file;
    std::vector<pkg_manifest_item_t> items;

    bool marks_first = true;            // the package fits around a log that stands among the board's old items
    bool begun = false, logged = false; // the board has its mark; and the package log tells how it ended
    uint32_t programmed = 0, item_mask = 0;
    std::string result;

    nvram::package_log log() const {
        return {nvram::package_mark(file, mode == mode::install ? nullptr : &kept, nameless), validate, nameless};
    }
    int fail(const std::string& text) const { return shell::fail(interp, result + text); }
};

void read_options(job& job, args words) {
    for (Tcl_Obj* const word : words) {
        const std::string_view option = shell::view(word);
        if (option == "-validate") {
            job.validate = true;
        } else if (option == "-noreset") {
            job.reset = false;
        } else if (option == "-noidcheck") {
            job.check_ids = false;
        } else if (option == "-nameless") {
            job.nameless = true;
        } else {
            say("Unknown option: %s\n", Tcl_GetString(word));
        }
    }
}

// The checks answer their complaint; empty: none.

std::string invalid_file(const job& job, const std::string& reason = "") {
    return "Invalid pkg file. " + reason + (job.mode == mode::install ? "pkginstall failed." : "pkgprg failed.");
}

std::string read_manifest(job& job) {
    pkg_header_t header;
    pkg_manifest_hdr_t manifest;
    if (pkg_get_header(job.file, header) != pkg_ok) return invalid_file(job);
    if (pkg_get_manifest_header(job.file, manifest) != pkg_ok) return "Could not get the count of items";
    return pkg_get_items(job.file, job.items) == pkg_ok ? "" : "Could not get items from package filr";
}

std::string check_content(const job& job) {
    for (size_t i = 0; i < job.items.size(); ++i) {
        const pkg_manifest_item_t& item = job.items[i];
        const bool known = item.entry.type != NVM_TYPE_UNUSED && pkg_install_action_name(item.directive);
        if (!known) return invalid_file(job, format("Item #%zu has no type, or no known directive. ", i + 1));
        if (!formats::item_is_sound(job.file, item))
            return invalid_file(job, format("Detected CRC mismatch in Item #%zu image. ", i + 1));
    }
    return formats::file_is_sound(job.file) ? "" : invalid_file(job, "Detected CRC mismatch in the package. ");
}

// A package in the place of all else must bring what the board can't do without: its addresses lie in these blocks.
std::string check_purpose(const job& job) {
    const auto brings = [&](auto is_wanted) {
        return std::ranges::any_of(job.items, [&](const pkg_manifest_item_t& item) {
            return (job.mode == mode::install || nvram::brings_data(item)) && is_wanted(item.entry);
        });
    };
    const auto is_function = [](const nvm_dir_entry_t& entry) { return entry.type == NVM_TYPE_FCFG; };
    if (!brings([](const nvm_dir_entry_t&) { return true; })) return invalid_file(job, "It has no items. ");
    if (job.mode == mode::install || !job.kept.functions.empty() || brings(is_function)) return {};

    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return nvram::unreadable_directory;
    if (!is_chip_nimbra_or_skarrow(job.interp) && std::ranges::none_of(entries, is_function)) return {};
    return invalid_file(job, "It has no function blocks, so the board would lose its addresses: \"nvm pkginstall\" "
                             "(-fnvm_pkginstall) keeps them. ");
}

bool id_fits(const job& job, pkg_property type, const char* entry) {
    constexpr uint16_t any = 0xFFFF;
    const uint32_t wanted = nvram::property_or(job.file, type, any), own = current_number(job.interp, entry);
    return wanted == any || own == any || wanted == own;
}

std::string check_device(const job& job) {
    if (!job.check_ids) {
        say("*** Skipped ID check. ***\n");
        return {};
    }
    const std::vector<uint16_t> ids = nvram::supported_devices(job.file);
    if (!ids.empty() && !std::ranges::count(ids, current_number(job.interp, "DID")))
        return "Package not for this device.";
    if (!is_chip_tavik(job.interp) && !is_chip_skarrow2(job.interp)) return {};

    if (!id_fits(job, pkg_property::subsystem, "SDID")) return "Package not for this device (SSID).";
    if (!id_fits(job, pkg_property::subsystem_vendor, "SVID")) return "Package not for this device (SSVID).";

    const std::string name = shell::get(job.interp, "::current", "CHIP_REV"); // "B1" is 0x11
    const int revision = name.size() < 2 ? 0 : (name[0] - 'A') * 16 + name[1] - '0';
    const uint8_t least = nvram::property_or<uint8_t>(job.file, pkg_property::min_revision, 0);
    const uint8_t most = nvram::property_or<uint8_t>(job.file, pkg_property::max_revision, 0xFF);
    if ((least == 0 && most == 0xFF) || (revision >= least && revision <= most)) return {};
    return format("Package not for this device revision (minrev=0x%x, maxrev=0x%x, chip rev=0x%x)\n", least, most,
                  revision);
}

bool is_log(const nvm_dir_entry_t& entry) { return entry.type == NVM_TYPE_PKG_LOG && entry.ordinal == 0; }

// A log that the package brings comes last, for until then the board's own says that it is unfinished.
std::vector<size_t> order_of_items(const job& job) {
    std::vector<size_t> order(job.items.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_partition(order, [&](size_t index) { return !is_log(job.items[index].entry); });
    return order;
}

struct flash {
    uint32_t size = 0, block = 4096; // the firmware gives items whole blocks

    uint64_t whole_blocks(uint64_t bytes) const { return std::max<uint64_t>((bytes + block - 1) / block, 1) * block; }
};

// The firmware doesn't tell the size of its blocks. Smaller ones show in the places of the board's items.
uint32_t block_of(const formats::directory& entries) {
    uint32_t places = flash{}.block;
    for (const nvm_dir_entry_t& entry : entries) places |= entry.type != NVM_TYPE_UNUSED ? entry.offset : 0;
    return places & -places; // the lowest bit
}

// Into the first gap that suits it, as the firmware does. ITEMS are in the order of their places.
bool place(formats::directory& items, const nvm_dir_entry_t& item, const flash& flash) {
    const uint64_t length = flash.whole_blocks(std::max(item.length, item.data_length));
    if (const nvm_dir_entry_t* const own = nvram::counterpart(items, item)) {
        if (own->length >= length) return true;
        items.erase(items.begin() + (own - items.data()));
    }

    uint64_t start = nvm_first_item;
    auto next = items.begin();
    for (; next != items.end() && start + length > next->offset; ++next)
        start = std::max(start, flash.whole_blocks(uint64_t{next->offset} + next->length));
    if (start + length > flash.size) return false;

    nvm_dir_entry_t placed = item;
    placed.offset = static_cast<uint32_t>(start);
    placed.length = static_cast<uint32_t>(length);
    items.insert(next, placed);
    return true;
}

// ITEMS are those that are there when the log is written. Of them only the log and what the board keeps stay.
std::string check_room_beside(const job& job, formats::directory items, const flash& flash) {
    std::erase_if(items, [](const nvm_dir_entry_t& entry) { return entry.type == NVM_TYPE_UNUSED; });
    std::ranges::sort(items, {}, &nvm_dir_entry_t::offset);
    const size_t most = std::max<size_t>(items.size(), nvm_dir_most_entries);
    bool fit = place(items, {.type = NVM_TYPE_PKG_LOG}, flash) && items.size() <= most;
    std::erase_if(items, [&](const nvm_dir_entry_t& entry) { return !is_log(entry) && !job.kept.hold(entry); });
    fit = fit && !nvram::find_stray(items); // else a damaged log would be written over what is kept
    for (const size_t index : order_of_items(job)) {
        const pkg_manifest_item_t& item = job.items[index];
        fit = fit && (!nvram::brings_data(item) || place(items, item.entry, flash));
    }
    if (!fit) return "It is larger than the NVRAM. ";
    return items.size() <= nvm_dir_most_entries ? "" : "The directory has no room for its items. ";
}

std::string check_room(job& job) {
    flash flash;
    formats::directory entries, kept;
    if (nvram::size(flash.size) != 0) return nvram::no_size;
    if (nvm_fetch_dir_entries(entries) != 0) return nvram::unreadable_directory;
    flash.block = block_of(entries);

    job.marks_first = check_room_beside(job, entries, flash).empty();
    if (job.marks_first) return {};
    std::ranges::copy_if(entries, std::back_inserter(kept),
                         [&](const nvm_dir_entry_t& entry) { return job.kept.hold(entry); });
    const std::string complaint = check_room_beside(job, kept, flash);
    if (!complaint.empty()) return invalid_file(job, complaint);
    if (job.mode == mode::program) return {};
    return format("The package log has no place: %s%s", nvram::whole_board, nvram::own_kept_by().c_str());
}

// An item that was renewed on a damaged directory might cost another.
std::string check_directory(const job& job) {
    if (job.mode == mode::program || !job.validate) return {};
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return nvram::unreadable_directory;
    const std::string damage = nvram::damage_of_directory(entries);
    return damage.empty() ? "" : "PKG: " + damage;
}

// What an earlier run has lost can't be kept.
std::string check_mark(const job& job) { return nvram::unfinished_package(job.log().mark); }

// All that can be known before the first byte of the board changes.
int check(job& job, std::string_view name) {
    if (const std::string complaint = read_manifest(job); !complaint.empty()) return job.fail(complaint);
    nvram::print_package_summary(name, job.file, job.items);

    for (const auto step : {check_device, check_content, check_purpose, check_directory, check_mark}) {
        if (const std::string complaint = step(job); !complaint.empty()) return job.fail(complaint);
    }
    if (job.kept.renew(job.interp, job.file, job.items) != TCL_OK) return TCL_ERROR;
    const std::string complaint = check_room(job);
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

void tell_missing(const job& job, std::span<const size_t> missing) {
    std::string names;
    for (const size_t index : missing) {
        const pkg_manifest_item_t& item = job.items[index];
        if (job.mode == mode::program && !nvram::brings_data(item)) continue;
        names += (names.empty() ? "" : ", ") + formats::item_name(item.entry);
    }
    say("\nNot %s: %s.\nRun the command again.\n", job.mode == mode::program ? "programmed" : "installed",
        names.c_str());
}

int begin(job& job) {
    const nvram::package_log log = job.log();
    job.begun = job.begun || (log.begin(job.mode == mode::program) && nvram::board_mark() == log.mark);
    return job.begun ? TCL_OK : job.fail("The package log could not be written.");
}

int end(job& job, const pkg_manifest_item_t* brought = nullptr) {
    const std::string line = formats::package_log_line(job.file, time_of_day(), job.programmed, job.item_mask);
    const formats::bytes data = brought ? formats::item_data(job.file, *brought) : formats::bytes{};
    job.logged = job.log().end(job.programmed > 0 ? line : "", brought, data);
    return job.logged ? TCL_OK : job.fail("The items are programmed, but the package log could not be written.");
}

// All but the log that bears the mark, and what is kept. Without a mark in one write, for half of it wouldn't show.
int erase_directory(const job& job) {
    formats::directory entries, kept;
    if (nvm_fetch_dir_entries(entries) != 0) return job.fail("Get Dir Header failed.");

    std::vector<uint16_t> slots;
    for (const nvm_dir_entry_t& entry : entries) {
        const bool is_marked = job.begun && &entry == formats::find_entry(entries, NVM_TYPE_PKG_LOG, 0);
        const bool stays = is_marked || job.kept.hold(entry);
        if (stays) kept.push_back(entry);
        if (!stays) slots.push_back(formats::slot_of(entries, entry));
    }
    say("\nErasing total %zu nvram entries, please wait for few secs...", slots.size());
    if (!job.kept.vpd) nvram::set_vpd_present(job.interp, false);
    if (!job.begun && nvram::write_directory(entries, kept).empty()) slots.clear();
    for (size_t i = 0; i < slots.size(); ++i) {
        if (nvm_erase_dir_entry(slots[i]) == 0) continue;
        say("\n%zu of the %zu entries are erased.", i, slots.size());
        return job.fail("Dir Entry Erase failed.");
    }
    say(" DONE!!\n");
    return TCL_OK;
}

int make_way(job& job) {
    if (job.marks_first) begin(job); // in vain where a bit of the log's entry flips, or the firmware finds no place
    return erase_directory(job) == TCL_OK ? begin(job) : TCL_ERROR;
}

int program_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    const formats::bytes data = formats::item_data(job.file, item);

    // What is there already isn't put at risk.
    if (job.kept.hold(item.entry) && nvram::compare_with_board(item.entry, data).empty()) return TCL_OK;
    if (begin(job) != TCL_OK) return TCL_ERROR;

    say(">>Programming Item #%zu.  It may take up to 15-%d secs!!\n\n", index + 1, nvram::longest_write_seconds);
    ++job.programmed;
    job.item_mask |= 1u << index % 32;
    if (is_log(item.entry)) {
        if (end(job, &item) != TCL_OK) return TCL_ERROR;
    } else {
        if (nvm_write_item(item.entry, data) != 0) return job.fail("Programming component failed.");
        const std::string complaint = job.validate ? nvram::compare_with_board(item.entry, data) : "";
        if (!complaint.empty()) return job.fail(complaint);
    }
    if (item.entry.type == NVM_TYPE_VPD) nvram::set_vpd_present(job.interp, true);
    if (job.validate) job.result += "Images match\n";
    return TCL_OK;
}

int patch_vpd(job& job, const pkg_manifest_item_t& item) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return job.fail(nvram::unreadable_directory);
    if (!formats::find_entry(entries, NVM_TYPE_VPD, 0)) {
        say("VPD PATCH: no full VPD item exist in NVM. Ignore VPD PATCH item install.\n");
        return TCL_OK;
    }
    if (begin(job) != TCL_OK) return TCL_ERROR;

    bool patched = false;
    std::string complaint;
    const auto patch = [&] {
        patched = vpd_apply_patch(job.interp, formats::text_in(formats::item_data(job.file, item))) != 0;
        if (!patched) complaint = std::string("VPD PATCH failed. ") + Tcl_GetStringResult(job.interp);
    };
    if (!job.validate) {
        patch();
    } else if (const std::string damage = nvram::change_items(patch); complaint.empty()) {
        complaint = damage;
    }
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

int remove_item(job& job, const pkg_manifest_item_t& item, uint16_t slot) {
    if (begin(job) != TCL_OK) return TCL_ERROR;
    if (is_log(item.entry)) return end(job, &item);
    if (nvm_erase_dir_entry(slot) != 0) return job.fail("Dir Entry Erase failed.");
    if (item.entry.type == NVM_TYPE_VPD) nvram::set_vpd_present(job.interp, false);
    return TCL_OK;
}

int take_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    nvram::print_package_item(index + 1, item);
    if (job.mode == mode::program) return nvram::brings_data(item) ? program_item(job, index) : TCL_OK;
    if (item.entry.type == NVM_TYPE_VPD && item.directive == pkg_action::patch) return patch_vpd(job, item);

    nvram::item_task task;
    if (const std::string complaint = nvram::read_directive(item, task); !complaint.empty()) return job.fail(complaint);
    if (task.erased_slot) return remove_item(job, item, *task.erased_slot);
    return task.program ? program_item(job, index) : TCL_OK;
}

// Ctrl-C waits for all of it: a board with half a package may not start.
int write_package(job& job) {
    const host::hold_ctrl_c whole_package;
    const std::vector<size_t> order = order_of_items(job);
    if (job.mode == mode::program && make_way(job) != TCL_OK) {
        tell_missing(job, order);
        return TCL_ERROR;
    }
    for (size_t i = 0; i < order.size(); ++i) {
        if (take_item(job, order[i]) == TCL_OK) continue;
        tell_missing(job, std::span(order).subspan(i));
        return TCL_ERROR;
    }
    return !job.begun || job.logged ? TCL_OK : end(job);
}

int nvm_pkg_program(job& job, Tcl_Obj* file) {
    const std::string_view name = shell::view(file);
    if (nvm_read_file(job.interp, name, job.file) != TCL_OK || !nvram::unlock(job.interp)) return TCL_ERROR;
    if (check(job, name) != TCL_OK || write_package(job) != TCL_OK) return TCL_ERROR;

    if (job.reset && nvm_reset_rodod(job.interp) != TCL_OK)
        return job.fail(std::string(Tcl_GetStringResult(job.interp)) + " rodod reset failed. Power Cycle is required.");
    return shell::answer(job.interp, job.result);
}

int run_command(Tcl_Interp* interp, args words, mode how) {
    job job{interp, how};
    read_options(job, words.subspan(1));
    return nvm_pkg_program(job, words[0]);
}

}

int nvram::reprogram(Tcl_Interp* interp, Tcl_Obj* file, const own_items& kept) {
    job job{.interp = interp, .mode = mode::program, .validate = true, .kept = kept};
    return may_write(interp) ? nvm_pkg_program(job, file) : TCL_ERROR;
}

int tcl_al_nvm_pkgprg_cmd(Tcl_Interp* interp, args words) { return run_command(interp, words, mode::program); }

int tcl_al_nvm_pkginstall_cmd(Tcl_Interp* interp, args words) { return run_command(interp, words, mode::install); }
