// A whole host for a program to run on: the terminal, virtual time, and the boards that TDWX_BOARD names.
#pragma once
#include "adapter/board.h"
#include "platform/terminal.h"
#include <deque>

namespace adapter {

struct Simulation {
    Simulation(); // a board that can't be used ends the process, with the reason

    platform::Clock clock;
    platform::Arena memory{512 << 20};
    platform::Terminal console{clock};
    platform::Host host{clock, memory, console};
    std::deque<Board> boards;
};

}
