// What the steps that write the NVRAM find there, and leave.
#include "device/current.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "production/steps.h"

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

next finish_adapter(board& board) {
    if (std::erase(board.programmed, adapter_of(board.at)) == 0) return next::step;
    const std::string complaint = nvram::finish_package();
    if (complaint.empty()) return next::step;
    warn("%s\n", complaint.c_str());
    return board.fail_or_go_on(code::nvram_image);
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
    const batch_options_t& options = board.options;
    if (!options.image.empty() || !options.package.empty()) return next::step;
    const bool is_silent = board.answered.empty() && !can_skip_chip_reset(board.interp); // else nobody has asked it yet
    const bool judges =
        options.wants_tests() || !options.cfgchk_file.empty() || options.lldp_check || options.provision;
    return (judges && !is_silent) || writes_nvram(board) ? on_each_adapter(board, check_package_log) : next::step;
}

// Before -cfgchk, because a wrong description mustn't leave the board unfinished.
next production::finish_without_vpd(board& board) { return board.options.vpd ? next::step : finish_package(board); }

next production::finish_package(board& board) {
    return board.programmed.empty() ? next::step : on_each_adapter(board, finish_adapter);
}

// After the tests, which write the NVRAM too.
next production::check_nvram(board& board) {
    return writes_nvram(board) ? on_each_adapter(board, check_items) : next::step;
}
