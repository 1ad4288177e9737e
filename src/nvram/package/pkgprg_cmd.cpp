// nvm pkgprg replaces all items of the NVRAM by those of a package. nvm pkginstall writes a package's items, and keeps
// the others. The steps of both are described at the top of unfinished.cpp.
#include "device/current.h"
#include "formats/text.h"
#include "host/console.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/util.h"
#include <iterator>

namespace {

using shell::args;

enum class mode { program, install };

constexpr std::string_view installing = " -fnvm_pkginstall"; // in the unfinished mark

struct job {
    Tcl_Interp* interp;
    ::mode mode;
    bool validate = false, reset = true, check_ids = true;
    bool leaves_mark = false; // the caller removes the unfinished mark, when the board has its addresses and its VPD
    bool has_mark = false;    // this run has written the unfinished mark that is on the board
    std::string still_given;  // the data that the caller writes afterwards: "-mac", "-vpd" or both

    std::string kept_addresses; // FUNCTION,ADDRESS,...
    std::vector<uint8_t> kept_vpd;

    std::vector<uint8_t> file;
    std::vector<pkg_manifest_item_t> items;
    formats::directory on_board; // the NVRAM's directory, before this command changes anything

    // The package log that the package itself contains. It replaces the board's package log only at the end, because
    // until then the board's log must hold the unfinished mark.
    std::optional<formats::bytes> log;
    uint32_t programmed = 0, item_mask = 0;
    std::string result;

    std::string mark() const {
        std::string options = mode == mode::install ? std::string(installing) + still_given : "";
        if (!kept_addresses.empty()) options += " -keep_mac=" + kept_addresses;
        if (!kept_vpd.empty()) options += " -keep_vpd=" + formats::hex_text(formats::text_in(kept_vpd));
        return formats::unfinished_mark(file, options);
    }
    int fail(const std::string& text) const { return shell::fail(interp, result + text); }
};

// The option for `leaves_mark`. The caller appends the data that it writes afterwards, for example
// "-leave_mark-mac-vpd".
constexpr std::string_view leave_mark = "-leave_mark";

void read_options(job& job, args words) {
    for (Tcl_Obj* const word : words) {
        const std::string_view option = shell::view(word);
        if (option == "-validate") {
            job.validate = true;
        } else if (option == "-noreset") {
            job.reset = false;
        } else if (option == "-noidcheck") {
            job.check_ids = false;
        } else if (option.starts_with(leave_mark)) {
            job.leaves_mark = true;
            job.still_given = option.substr(leave_mark.size());
        } else if (option == "-take_mark") {
            job.has_mark = true;
        } else {
            say("Unknown option: %s\n", Tcl_GetString(word));
        }
    }
}

// The following checks return an error message, or an empty string.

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

bool is_function(const nvm_dir_entry_t& entry) { return entry.type == NVM_TYPE_FCFG; }

// Whether the package installs, replaces or creates this item. The other directives remove an item or patch it.
bool brings_data(const pkg_manifest_item_t& item) { return item.directive < pkg_action::remove; }

// Checks that the package has items and, if it replaces all items, that it has function blocks, because the MAC
// addresses are stored in them.
std::string check_purpose(const job& job) {
    const auto brings = [&](auto is_wanted) {
        return std::ranges::any_of(job.items, [&](const pkg_manifest_item_t& item) {
            return (job.mode == mode::install || brings_data(item)) && is_wanted(item.entry);
        });
    };
    if (!brings([](const nvm_dir_entry_t&) { return true; })) return invalid_file(job, "It has no items. ");
    if (job.mode == mode::install || brings(is_function)) return {};
    if (!is_chip_nimbra_or_skarrow(job.interp) && std::ranges::none_of(job.on_board, is_function)) return {};
    return invalid_file(job, "It has no function blocks, so the board would lose its addresses: \"nvm pkginstall\" "
                             "(-fnvm_pkginstall) keeps them. ");
}

// If a Tavik or Quillet loses the configuration block of a function, the function gets the maker's address, whatever is
// written later. So a package must have a block for each function that has one now. A board with an unfinished mark may
// have lost blocks already. Such a board accepts the package that was checked before the interruption, or a package
// with a block for each address that is kept.
std::string check_kept_addresses(const job& job) {
    const std::string mark = nvram::board_mark();
    const bool was_checked = mark.starts_with(formats::trimmed(formats::unfinished_mark(job.file, "")));
    if (job.kept_addresses.empty() || was_checked) return {};

    std::vector<uint32_t> functions;
    if (mark.empty()) {
        formats::directory blocks;
        std::ranges::copy_if(job.on_board, std::back_inserter(blocks), is_function);
        if (const nvm_dir_entry_t* const stray = nvram::find_stray(blocks)) return nvram::damage_of_entry(*stray);
        std::ranges::transform(blocks, std::back_inserter(functions), &nvm_dir_entry_t::ordinal);
    } else {
        const std::vector<std::string_view> fields = formats::split(job.kept_addresses, ','); // FUNCTION,ADDRESS,...
        for (size_t i = 0; i < fields.size(); i += 2) formats::decimal_number(fields[i], functions.emplace_back());
    }

    const auto is_lost = [&](uint32_t function) {
        return std::ranges::none_of(job.items, [&](const pkg_manifest_item_t& item) {
            return brings_data(item) && is_function(item.entry) && item.entry.ordinal == function;
        });
    };
    if (is_chip_nimbra_or_skarrow(job.interp) || std::ranges::none_of(functions, is_lost)) return {};
    return invalid_file(job, "It lacks a function block that the board has, so this function would lose its address. ");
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
    if (!ids.empty() && !std::ranges::count(ids, current_number(job.interp, "DID"))) {
        const pci_dev_info_t* const parent = dg_current() ? dg_current()->parent_pf_dev : nullptr;
        const bool fits_parent = parent && std::ranges::count(ids, parent->pci_info.device_id);
        return std::string("Package not for this device.") +
               (fits_parent ? " Select the device itself, not its virtual function." : "");
    }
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

// Returns the size of the blocks in which the firmware reserves room for items. The firmware doesn't report that size.
// It is 4096 bytes, or less if an item on the board begins at a smaller boundary.
uint32_t block_of(const formats::directory& entries) {
    uint32_t places = 4096;
    for (const nvm_dir_entry_t& entry : entries) places |= entry.type != NVM_TYPE_UNUSED ? entry.offset : 0;
    return places & -places; // the lowest bit
}

// Checks that the NVRAM has room for all items. Only their sizes are added up, because the firmware decides where it
// stores them.
std::string check_room(const job& job) {
    uint32_t size = 0;
    if (nvram::size(size) != 0) return nvram::no_size;

    const uint32_t block = block_of(job.on_board);
    formats::directory entries = job.on_board;
    std::erase_if(entries, [&](const nvm_dir_entry_t& entry) {
        return entry.type == NVM_TYPE_UNUSED || job.mode == mode::program;
    });
    if (std::ranges::none_of(entries, nvram::is_package_log)) entries.push_back({.type = NVM_TYPE_PKG_LOG});
    for (const pkg_manifest_item_t& item : job.items) {
        const nvm_dir_entry_t* const own = nvram::counterpart(entries, item.entry);
        const bool stays = item.directive == (own ? pkg_action::create : pkg_action::replace);
        if (!brings_data(item) || (job.mode == mode::install && stays)) continue;
        if (own) entries.erase(entries.begin() + (own - entries.data()));
        entries.push_back(item.entry);
    }

    uint64_t used = nvm_first_item;
    for (const nvm_dir_entry_t& entry : entries) {
        const uint64_t bytes = std::max({entry.length, entry.data_length, 1u});
        used += (bytes + block - 1) / block * block;
    }
    if (used > size) return invalid_file(job, "The NVRAM has no room for its items. ");
    return entries.size() <= nvm_dir_most_entries ? "" : invalid_file(job, "The directory has no room for its items. ");
}

// Checks the directory before `nvm pkginstall -validate`. If the directory is damaged, writing one item could destroy
// another.
std::string check_directory(const job& job) {
    if (job.mode == mode::program || !job.validate) return {};
    const std::string damage = nvram::damage_of_directory(job.on_board);
    return damage.empty() ? "" : "PKG: " + damage;
}

// Refuses to install a package if another package was interrupted on this board. An interrupted `nvm pkginstall` can
// only be completed with the same package. The new run must also write all kinds of data (addresses, VPD) that the
// interrupted run was going to write. `nvm pkgprg` is always possible, because it replaces all items.
std::string check_mark(const job& job) {
    if (job.mode == mode::program || job.has_mark) return {};
    std::string mark = nvram::board_mark();
    mark.resize(std::min(mark.size(), mark.find(" -keep_mac"))); // older versions of this tool have added it
    const bool completes = formats::contains(mark, installing) && job.mark().starts_with(formats::trimmed(mark));
    return completes ? "" : nvram::unfinished_package();
}

// A package can have items that are only for boards without them. If the board has such an item already, it must be
// undamaged. Otherwise the package can't be installed, however often the command is repeated. Doesn't check the package
// log, because each installation writes it.
std::string check_kept_items(const job& job) {
    if (job.mode == mode::program) return {};

    formats::directory earlier; // the items of the package before the current one
    std::string complaint;
    for (std::vector<uint8_t> own; const pkg_manifest_item_t& item : job.items) {
        const nvm_dir_entry_t* const kept = nvram::counterpart(job.on_board, item.entry);
        const bool stays = item.directive == pkg_action::create && kept && kept->type != NVM_TYPE_PKG_LOG &&
                           !nvram::counterpart(earlier, item.entry);
        if (stays && complaint.empty()) complaint = nvram::read_whole(job.on_board, *kept, own);
        earlier.push_back(item.entry);
    }
    return complaint;
}

// Makes all checks that are possible before anything on the board changes.
int check(job& job, std::string_view name) {
    if (const std::string complaint = read_manifest(job); !complaint.empty()) return job.fail(complaint);
    nvram::print_package_summary(name, job.file, job.items);

    std::string complaint = check_device(job);
    if (complaint.empty()) complaint = check_content(job);
    if (complaint.empty() && nvm_fetch_dir_entries(job.on_board) != 0) complaint = nvram::unreadable_directory;
    for (const auto step :
         {check_purpose, check_kept_addresses, check_mark, check_directory, check_kept_items, check_room}) {
        if (complaint.empty()) complaint = step(job);
    }
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

void tell_missing(const job& job, size_t first) {
    std::string names;
    for (const pkg_manifest_item_t& item : std::span(job.items).subspan(first)) {
        if (job.mode == mode::program && !brings_data(item)) continue;
        names += (names.empty() ? "" : ", ") + formats::item_name(item.entry);
    }
    say("\nNot %s: %s.\nRun the command again.\n", job.mode == mode::program ? "programmed" : "installed",
        names.c_str());
}

int begin(job& job) {
    if (job.has_mark) return TCL_OK;
    const std::string complaint = nvram::begin_package(job.mark(), job.mode == mode::program);
    job.has_mark = complaint.empty();
    return job.has_mark ? TCL_OK : job.fail(complaint);
}

int end(const job& job) {
    if (!job.has_mark) return TCL_OK;
    const std::string line = formats::package_log_line(job.file, time_of_day(), job.programmed, job.item_mask);
    const std::string complaint =
        nvram::end_package(job.programmed > 0 ? line : "", job.log, job.leaves_mark, job.validate);
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

// Erases all items but the package log, which has the unfinished mark. If the package log still has old lines, they are
// removed only after the package's items are written.
int erase_directory(job& job) {
    job.log = formats::bytes{};
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return job.fail("Get Dir Header failed.");
    const nvm_dir_entry_t* const log = nvram::find_package_log(entries);
    say("\nErasing total %zu nvram entries, please wait for few secs...", entries.size() - (log ? 1 : 0));
    nvram::set_vpd_present(job.interp, false);
    for (const nvm_dir_entry_t& entry : entries) {
        if (&entry == log || nvm_erase_dir_entry(formats::slot_of(entries, entry)) == 0) continue;
        say("\n%u of the %zu entries are erased.", formats::slot_of(entries, entry), entries.size());
        return job.fail("Dir Entry Erase failed.");
    }
    say(" DONE!!\n");
    return TCL_OK;
}

int program_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    const formats::bytes data = formats::item_data(job.file, item);

    if (begin(job) != TCL_OK) return TCL_ERROR;

    say(">>Programming Item #%zu.  It may take up to 15-%d secs!!\n\n", index + 1, nvram::longest_write_seconds);
    ++job.programmed;
    job.item_mask |= 1u << index % 32;
    if (nvram::is_package_log(item.entry)) {
        job.log = data;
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
    } else if (const std::string damage = nvram::write_and_check_items(patch); complaint.empty()) {
        complaint = damage;
    }
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

int remove_item(job& job, const pkg_manifest_item_t& item, uint16_t slot) {
    if (begin(job) != TCL_OK) return TCL_ERROR;
    if (nvram::is_package_log(item.entry)) {
        job.log = formats::bytes{};
        return TCL_OK;
    }
    if (nvm_erase_dir_entry(slot) != 0) return job.fail("Dir Entry Erase failed.");
    if (item.entry.type == NVM_TYPE_VPD) nvram::set_vpd_present(job.interp, false);
    return TCL_OK;
}

int take_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    nvram::print_package_item(index + 1, item);
    if (job.mode == mode::program) return brings_data(item) ? program_item(job, index) : TCL_OK;
    if (item.entry.type == NVM_TYPE_VPD && item.directive == pkg_action::patch) return patch_vpd(job, item);

    nvram::item_task task;
    if (const std::string complaint = nvram::read_directive(item, task); !complaint.empty()) return job.fail(complaint);
    if (task.erased_slot) return remove_item(job, item, *task.erased_slot);
    return task.program ? program_item(job, index) : TCL_OK;
}

// Ctrl-C has no effect until the whole package is written, because a board with half a package may not start.
int write_package(job& job) {
    const host::hold_ctrl_c whole_package;
    if (job.mode == mode::program && (begin(job) != TCL_OK || erase_directory(job) != TCL_OK)) {
        if (job.has_mark) tell_missing(job, 0);
        return TCL_ERROR;
    }
    for (size_t i = 0; i < job.items.size(); ++i) {
        if (take_item(job, i) == TCL_OK) continue;
        tell_missing(job, i);
        return TCL_ERROR;
    }
    return end(job);
}

int nvm_pkg_program(job& job, Tcl_Obj* file) {
    const std::string_view name = shell::view(file);
    if (nvm_read_file(job.interp, name, job.file) != TCL_OK || !nvram::unlock(job.interp)) return TCL_ERROR;
    if (check(job, name) != TCL_OK || write_package(job) != TCL_OK) return TCL_ERROR;
    if (!job.kept_vpd.empty() && nvram::restore_vpd(job.interp, job.kept_vpd) != TCL_OK) return TCL_ERROR;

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

int nvram::reprogram(Tcl_Interp* interp, Tcl_Obj* file, const std::string& addresses, bool keeps_vpd) {
    job job{
        .interp = interp, .mode = mode::program, .validate = true, .leaves_mark = true, .kept_addresses = addresses};
    if (!may_write(interp)) return TCL_ERROR;
    const std::string complaint = keeps_vpd ? find_vpd_to_keep(job.kept_vpd) : "";
    if (complaint.empty()) return nvm_pkg_program(job, file);
    shell::fail(interp, complaint + " Give -set_vpd to write a new VPD.");
    Tcl_SetErrorCode(interp, "REPROG", "vpd", nullptr);
    return TCL_ERROR;
}

int tcl_al_nvm_pkgprg_cmd(Tcl_Interp* interp, args words) { return run_command(interp, words, mode::program); }

int tcl_al_nvm_pkginstall_cmd(Tcl_Interp* interp, args words) { return run_command(interp, words, mode::install); }
