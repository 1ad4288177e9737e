// The steps that check whether a board's NVRAM is complete and undamaged, and that remove the unfinished mark.
#include "device/current.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "production/steps.h"
#include <algorithm>

using namespace production;

namespace {

bool writes_nvram(const board& board) {
    const batch_options_t& options = board.options;
    return !options.image.empty() || !options.package.empty() || !board.macs.empty() || options.vpd;
}

// Fails the board if COMPLAINT, the error message about its NVRAM, isn't empty.
step_result judge_nvram(board& board, const std::string& complaint) {
    if (complaint.empty()) return step_result::go_on;
    warn("%s\n", complaint.c_str());
    return board.fail_or_go_on(code::nvram_image);
}

step_result check_package_log(board& board) {
    if (!writes_nvram(board) && nvram::board_mark().empty())
        return step_result::go_on; // tests don't need an undamaged NVRAM
    return judge_nvram(board, nvram::unfinished_package());
}

step_result finish_adapter(board& board) {
    if (std::erase(board.programmed, adapter_of(board.at)) == 0) return step_result::go_on;
    return judge_nvram(board, nvram::finish_package());
}

step_result check_items(board& board) {
    formats::directory entries;
    if (board.options.blank && nvm_fetch_dir_entries(entries) == 0 && std::ranges::none_of(entries, nvram::is_ours))
        return step_result::go_on; // -blank has erased all items, as it should
    return judge_nvram(board, nvram::damage_of_items());
}

}

bool production::keeps_items(const std::function<void()>& write) {
    const std::string complaint = nvram::write_and_check_items(write);
    if (!complaint.empty()) warn("%s\n", complaint.c_str());
    return complaint.empty();
}

// Looks for an unfinished mark in the board's NVRAM, because another station may have failed to program the board. This
// step comes before addresses are written and tests run. If this run has written an image or a package itself, the step
// does nothing, because a failure has been reported already.
step_result production::check_package(board& board) {
    const batch_options_t& options = board.options;
    if (!options.image.empty() || !options.package.empty()) return step_result::go_on;
    // With -sysop and -noreset, the run hasn't sent a request to the firmware yet, so a missing response means nothing.
    const bool is_silent = board.answered.empty() && !can_skip_chip_reset(board.interp);
    const bool judges =
        options.wants_tests() || !options.cfgchk_file.empty() || options.lldp_check || options.provision;
    return (judges && !is_silent) || writes_nvram(board) ? on_each_adapter(board, check_package_log)
                                                         : step_result::go_on;
}

// Removes the unfinished mark if no VPD is to be written. This step comes before -cfgchk, because a wrong file there
// must not leave the board unfinished.
step_result production::finish_without_vpd(board& board) {
    return board.options.vpd ? step_result::go_on : finish_package(board);
}

step_result production::finish_package(board& board) {
    return board.programmed.empty() ? step_result::go_on : on_each_adapter(board, finish_adapter);
}

// Checks the items of the NVRAM, if this run writes any. This step comes after the tests, because the tests write the
// NVRAM too.
step_result production::check_nvram(board& board) {
    return writes_nvram(board) ? on_each_adapter(board, check_items) : step_result::go_on;
}
