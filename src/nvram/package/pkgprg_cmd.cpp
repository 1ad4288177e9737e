// nvm pkgprg and nvm pkginstall: a package in place of all that the NVRAM holds, or item by item beside it.
#include "host/console.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/util.h"

namespace {

using shell::args;

enum class mode { program, install };

struct job {
    Tcl_Interp* interp;
    ::mode mode;
    bool validate = false, reset = true, check_ids = true;
    nvram::own_items kept;

    std::vector<uint8_t> file;
    std::vector<pkg_manifest_item_t> items;

    uint32_t programmed = 0, item_mask = 0;
    std::string result;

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

// The firmware puts items into whole blocks. Those that stay may leave gaps that suit none, so only the room behind
// them counts.
std::string check_room(const job& job) {
    uint32_t size = 0;
    formats::directory entries;
    if (nvram::size(size) != 0) return nvram::no_size;
    if (nvm_fetch_dir_entries(entries) != 0) return nvram::unreadable_directory;

    uint64_t end = nvm_first_item;
    std::erase_if(entries, [&](const nvm_dir_entry_t& entry) { return !job.kept.hold(entry); });
    for (const nvm_dir_entry_t& entry : entries) end = std::max(end, uint64_t{entry.offset} + entry.length);
    const auto add = [&](const nvm_dir_entry_t& item) {
        end += nvm_whole_blocks(std::max(item.length, item.data_length));
        if (!formats::find_entry(entries, item.type, item.ordinal)) entries.push_back(item);
    };
    for (const pkg_manifest_item_t& item : job.items) {
        if (nvram::brings_data(item)) add(item.entry);
    }
    if (!formats::find_entry(entries, NVM_TYPE_PKG_LOG, 0)) add({.type = NVM_TYPE_PKG_LOG});

    if (end > size) return invalid_file(job, "It is larger than the NVRAM. ");
    return entries.size() <= nvm_dir_most_entries ? "" : invalid_file(job, "The directory has no room for its items. ");
}

// All that can be known before the first byte of the board changes.
int check(job& job, std::string_view name) {
    if (const std::string complaint = read_manifest(job); !complaint.empty()) return job.fail(complaint);
    nvram::print_package_summary(name, job.file, job.items);

    for (const auto step : {check_device, check_content}) {
        if (const std::string complaint = step(job); !complaint.empty()) return job.fail(complaint);
    }
    if (job.kept.renew(job.interp, job.file, job.items) != TCL_OK) return TCL_ERROR;
    const std::string complaint = check_room(job);
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

void tell_missing(const job& job, size_t first) {
    std::string names;
    for (const pkg_manifest_item_t& item : std::span(job.items).subspan(first)) {
        if (job.mode == mode::program && !nvram::brings_data(item)) continue;
        names += (names.empty() ? "" : ", ") + formats::item_name(item.entry);
    }
    say("\nNot %s: %s.\nRun the command again.\n", job.mode == mode::program ? "programmed" : "installed",
        names.c_str());
}

int erase_directory(const job& job) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return job.fail("Get Dir Header failed.");

    std::vector<uint16_t> slots;
    for (const nvm_dir_entry_t& entry : entries) {
        if (!job.kept.hold(entry)) slots.push_back(formats::slot_of(entries, entry));
    }
    say("\nErasing total %zu nvram entries, please wait for few secs...", slots.size());
    if (!job.kept.vpd) nvram::set_vpd_present(job.interp, false);
    for (size_t i = 0; i < slots.size(); ++i) {
        if (nvm_erase_dir_entry(slots[i]) == 0) continue;
        say("\n%zu of the %zu entries are erased.", i, slots.size());
        tell_missing(job, 0);
        return job.fail("Dir Entry Erase failed.");
    }
    say(" DONE!!\n");
    return TCL_OK;
}

int program_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    const formats::bytes data = formats::item_data(job.file, item);

    // What is there already isn't put at risk.
    if (job.kept.hold(item.entry) && nvram::compare_with_board(item.entry, data).empty()) return TCL_OK;

    say(">>Programming Item #%zu.  It may take up to 15-%d secs!!\n\n", index + 1, nvram::longest_write_seconds);
    if (nvm_write_item(item.entry, data) != 0) return job.fail("Programming component failed.");
    if (item.entry.type == NVM_TYPE_VPD) nvram::set_vpd_present(job.interp, true);
    ++job.programmed;
    job.item_mask |= 1u << index % 32;
    if (!job.validate) return TCL_OK;

    if (const std::string complaint = nvram::compare_with_board(item.entry, data); !complaint.empty())
        return job.fail(complaint);
    job.result += "Images match\n";
    return TCL_OK;
}

int patch_vpd(const job& job, const pkg_manifest_item_t& item) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return job.fail(nvram::unreadable_directory);
    if (!formats::find_entry(entries, NVM_TYPE_VPD, 0)) {
        say("VPD PATCH: no full VPD item exist in NVM. Ignore VPD PATCH item install.\n");
        return TCL_OK;
    }
    if (!vpd_apply_patch(job.interp, formats::text_in(formats::item_data(job.file, item))))
        return job.fail(std::string("VPD PATCH failed. ") + Tcl_GetStringResult(job.interp));
    const std::string complaint = job.validate ? nvram::check_item(NVM_TYPE_VPD, 0) : "";
    return complaint.empty() ? TCL_OK : job.fail(complaint);
}

int take_item(job& job, size_t index) {
    const pkg_manifest_item_t& item = job.items[index];
    nvram::print_package_item(index + 1, item);
    if (job.mode == mode::program) return nvram::brings_data(item) ? program_item(job, index) : TCL_OK;

    const bool is_vpd = item.entry.type == NVM_TYPE_VPD;
    if (is_vpd && item.directive == pkg_action::patch) return patch_vpd(job, item);

    bool program;
    if (const std::string complaint = nvram::apply_directive(item, program); !complaint.empty())
        return job.fail(complaint);
    if (is_vpd && item.directive == pkg_action::remove) nvram::set_vpd_present(job.interp, false);
    return program ? program_item(job, index) : TCL_OK;
}

bool append_to_log(const job& job) {
    constexpr uint32_t least_room = 512;
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return false;

    std::vector<uint8_t> log;
    const nvm_dir_entry_t* const old = formats::find_entry(entries, NVM_TYPE_PKG_LOG, 0);
    if (old && nvram::read_item(*old, log) != 0) return false;

    const uint32_t room = std::max(old ? old->length : 0, least_room);
    const std::string line = formats::package_log_line(job.file, time_of_day(), job.programmed, job.item_mask);
    const std::vector<uint8_t> text = formats::package_log_with(log, line, room);
    const nvm_dir_entry_t item{.type = NVM_TYPE_PKG_LOG, .length = room};
    return nvm_write_item(item, text) == 0 && (!job.validate || nvram::compare_with_board(item, text).empty());
}

// Ctrl-C waits for all of it: a board with half a package may not start.
int write_package(job& job) {
    const host::hold_ctrl_c whole_package;
    if (job.mode == mode::program && erase_directory(job) != TCL_OK) return TCL_ERROR;

    for (size_t i = 0; i < job.items.size(); ++i) {
        if (take_item(job, i) == TCL_OK) continue;
        tell_missing(job, i);
        return TCL_ERROR;
    }
    if (job.programmed == 0 || append_to_log(job)) return TCL_OK;
    return job.fail("The items are programmed, but the package log could not be written.");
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
