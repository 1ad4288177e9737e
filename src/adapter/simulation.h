// A whole host for a program to run on: the terminal, virtual time, and the boards that TDWX_BOARD names.
#pragma once
#include "adapter/board.h"
#include "platform/terminal.h"
#include <deque>
#include <utility>

namespace adapter {

// Asked to swap the board, the person at the line does so and presses Enter.
class Operator : public platform::Terminal {
public:
    Operator(platform::Clock& clock, std::deque<Board>& all, size_t& number)
        : Terminal(clock), boards(all), round(number) {}

    bool write(std::string_view text) override {
        asked = asked || text.find("after the next DUT is swapped-in") != text.npos;
        return Terminal::write(text);
    }
    int key() override {
        const int pressed = Terminal::key();
        if (std::exchange(asked, false) && (pressed == '\r' || pressed == '\n')) {
            ++round;
            for (Board& board : boards) board.swap();
        }
        return pressed;
    }

private:
    std::deque<Board>& boards;
    size_t& round;
    bool asked = false;
};

struct Simulation {
    Simulation(); // a board that can't be used ends the process, with the reason

    platform::Clock clock;
    platform::Arena memory{512 << 20};
    std::deque<Board> boards;
    size_t round = 0; // of the line, which brings each slot its next board
    Operator console{clock, boards, round};
    platform::Host host{clock, memory, console};

private:
    void plug(std::span<const std::string_view> row, uint8_t slot); // its boards, in the order in which they come
};

}
