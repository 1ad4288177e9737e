// The computer on which the tool runs on Linux. Its terminal is real. Its time, its memory for DMA and its adapters are
// simulated. TDWX_BOARD names the adapters.
#pragma once
#include "adapter/board.h"
#include "adapter/clock.h"
#include "linux/process.h"
#include "linux/simulated_memory.h"
#include "linux/terminal.h"
#include <deque>
#include <utility>

namespace platform {

// The terminal, with a person who changes the boards. When the tool has asked for the next board
// and Enter is pressed, all boards are replaced.
class Operator : public Terminal {
public:
    Operator(adapter::Clock& clock, std::deque<adapter::Board>& all, size_t& number)
        : Terminal(clock), boards(all), round(number) {}

    bool write(std::string_view text) override {
        asked = asked || text.find("after the next DUT is swapped-in") != text.npos;
        return Terminal::write(text);
    }
    int key() override {
        const int pressed = Terminal::key();
        if (std::exchange(asked, false) && (pressed == '\r' || pressed == '\n')) {
            ++round;
            for (adapter::Board& board : boards) board.swap();
        }
        return pressed;
    }

private:
    std::deque<adapter::Board>& boards;
    size_t& round;
    bool asked = false;
};

struct Computer {
    Computer(); // if a board can't be used, prints the reason and ends the process

    adapter::Clock clock;
    SimulatedMemory memory{512 << 20};
    std::deque<adapter::Board> boards;
    size_t round = 0; // how often the boards have been replaced; this chooses the board in each slot
    Operator console{clock, boards, round};
    Process system;
    Host host{clock, memory, console, system};

private:
    // Adds a slot to the computer. ROW names the boards that are put into the slot one after another.
    void plug(std::span<const std::string_view> row, uint8_t slot);
};

}
