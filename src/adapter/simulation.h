// The simulated host on which the tool runs: the terminal, virtual time, and the boards that TDWX_BOARD names.
#pragma once
#include "adapter/board.h"
#include "platform/terminal.h"
#include <deque>
#include <utility>

namespace adapter {

// The terminal of the simulated host, with a person who changes the boards. When the tool has asked for the next board
// and Enter is pressed, all boards are replaced.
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
    Simulation(); // if a board can't be used, prints the reason and ends the process

    platform::Clock clock;
    platform::Arena memory{512 << 20};
    std::deque<Board> boards;
    size_t round = 0; // how often the boards have been replaced; this chooses the board in each slot
    Operator console{clock, boards, round};
    platform::Host host{clock, memory, console};

private:
    // Adds a slot to the host. ROW names the boards that are put into the slot one after another.
    void plug(std::span<const std::string_view> row, uint8_t slot);
};

}
