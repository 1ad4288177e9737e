#pragma once
#include "platform/platform.h"

namespace platform {

// What the tool needs of Linux as its operating system: signals, and a way to run other programs.
class Process : public System {
public:
    // After Ctrl-C, no read or write of a file waits any more, so that the tool can end.
    void catch_ctrl_c() override;
    // Holds the signals SIGTERM, SIGHUP and SIGTSTP (Ctrl-Z). If Ctrl-Z stopped the tool in the middle of a write to a
    // board, the rest would be written later, perhaps to another board that is in the slot by then.
    void hold_endings(bool held) override;
    bool run_line(const std::string& line) override;
    std::string run_program(std::span<const std::string> words, const std::string& log) override;
    int largest_exit_code() const override { return 255; }
};

}
