// What the steps that write the NVRAM find there, and leave.
#include "nvram/items.h"
#include "nvram/package.h"
#include "production/steps.h"
#include "shell/util.h"

using namespace production;

namespace {

bool writes_nvram(const board& board) {
    const batch_options_t& options = board.options;
    return !options.image.empty() || !options.package.empty() || !board.macs.empty() || options.vpd;
}

next check_package_log(board& board) {
    if (!writes_nvram(board) && nvram::board_mark().empty()) return next::step; // tests don't need a sound NVRAM

    const std::string complaint = nvram::unfinished_package();
    if (complaint.empty()) return next::step;
    warn("%s\n", complaint.c_str());
    return board.fail_or_go_on(code::nvram_image);
}

next end_mark(board& board) {
    const std::string complaint = nvram::end_nameless_mark();
    if (complaint.empty()) return next::step;
    warn("%s\n", complaint.c_str());
    return board.fail_or_go_on(code::nvram_image);
}

// Where there is no VPD to come. One that neither the package nor anybody else has brought can't be written to either.
next end_mark_without_vpd(board& board) {
    formats::directory entries;
    const bool has_none = nvm_fetch_dir_entries(entries) == 0 && !formats::find_entry(entries, NVM_TYPE_VPD, 0);
    return has_none || !board.options.vpd ? end_mark(board) : next::step;
}

next check_items(board& board) {
    const std::string complaint = nvram::damage_of_items();
    if (complaint.empty()) return next::step;
    warn("%s\n", complaint.c_str());
    return board.fail_or_go_on(code::nvram_image);
}

}

bool production::keeps_items(const std::function<void()>& write) {
    const std::string complaint = nvram::change_items(write);
    if (!complaint.empty()) warn("%s\n", complaint.c_str());
    return complaint.empty();
}

// Before addresses and tests: another station may have begun a package in vain. One of this run has told so itself.
next production::check_package(board& board) {
    if (!board.options.image.empty()) return next::step;
    const batch_options_t& options = board.options;
    const bool is_silent = board.answered.empty() && !can_skip_chip_reset(board.interp); // else nobody has asked it yet
    const bool judges =
        options.wants_tests() || !options.cfgchk_file.empty() || options.lldp_check || options.provision;
    return (judges && !is_silent) || writes_nvram(board) ? on_each_adapter(board, check_package_log) : next::step;
}

// Already here, for a wrong description must not leave the mark.
next production::end_addresses(board& board) {
    return board.options.image.empty() ? next::step : on_each_adapter(board, end_mark_without_vpd);
}

next production::end_vpd(board& board) {
    return board.options.image.empty() || !board.options.vpd ? next::step : on_each_adapter(board, end_mark);
}

// After the tests, which write the NVRAM too.
next production::check_nvram(board& board) {
    return writes_nvram(board) ? on_each_adapter(board, check_items) : next::step;
}
