#pragma once
#include "platform/platform.h"
#include <climits>

namespace platform {

// The firmware and its shell.
class Firmware : public System {
public:
    void catch_ctrl_c() override;
    void hold_endings(bool) override {} // there are none
    bool run_line(const std::string& line) override;
    std::string run_program(std::span<const std::string> words, const std::string& log) override;
    int largest_exit_code() const override { return INT_MAX; }
};

}
