// The steps that check whether a board's NVRAM is complete and undamaged, and that remove the unfinished mark.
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
    if (!writes_nvram(board) && nvram::board_mark().empty()) return next::step; // tests don't need an undamaged NVRAM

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

// Looks for an unfinished mark before addresses are written and tests run, because another station may have failed to
// program the board. If this run has written a package itself, a failure has been reported already.
next production::check_package(board& board) {
    const batch_options_t& options = board.options;
    if (!options.image.empty() || !options.package.empty()) return next::step;
    // With -sysop and -noreset, the run hasn't sent a request to the firmware yet, so a missing response means nothing.
    const bool is_silent = board.answered.empty() && !can_skip_chip_reset(board.interp);
    const bool judges =
        options.wants_tests() || !options.cfgchk_file.empty() || options.lldp_check || options.provision;
    return (judges && !is_silent) || writes_nvram(board) ? on_each_adapter(board, check_package_log) : next::step;
}

// Removes the unfinished mark if no VPD is to be written. This step comes before -cfgchk, because a wrong file there
// must not leave the board unfinished.
next production::finish_without_vpd(board& board) { return board.options.vpd ? next::step : finish_package(board); }

next production::finish_package(board& board) {
    return board.programmed.empty() ? next::step : on_each_adapter(board, finish_adapter);
}

// This step comes after the tests, because they write the NVRAM too.
next production::check_nvram(board& board) {
    return writes_nvram(board) ? on_each_adapter(board, check_items) : next::step;
}
