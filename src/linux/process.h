#pragma once
#include "platform/platform.h"

namespace platform {

// Linux, as the tool's own process sees it.
class Process : public System {
public:
    // After Ctrl-C, no read or write of a file waits any more, so that the tool can end.
    void catch_ctrl_c() override;
    // Holds the signals SIGTERM and SIGHUP, and also SIGTSTP (Ctrl-Z), because a process that was stopped during a
    // write could finish the write later, perhaps on another board.
    void hold_endings(bool held) override;
    bool run_line(const std::string& line) override;
    std::string run_program(std::span<const std::string> words, const std::string& log) override;
    int largest_exit_code() const override { return 255; }
};

}
