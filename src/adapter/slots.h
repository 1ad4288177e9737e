// The slots of the simulated computer, with the boards that the environment variable TDWX_BOARD names.
#pragma once
#include "adapter/board.h"
#include <algorithm>
#include <deque>
#include <span>

namespace adapter {

class Slots {
public:
    // Creates all boards. If a board can't be used, prints the reason and ends the program.
    Slots(Clock& clock, platform::Memory& memory);

    // Adds the functions of all boards, and the UARTs of those boards that have a slot for themselves.
    void plug_into(Functions& functions, Ports& ports);
    // Reads or writes memory at a PCI address. The PCI bridge of a slot passes on only the slot's own addresses. If no
    // function responds, a read returns all ones.
    void access_memory(uint64_t address, int width, uint64_t& value, bool writes);
    // Replaces the board in each slot by the next one of the slot's list. After the last board of the list, each new
    // board is of the same kind as the last one.
    void change_boards();

    std::deque<Board> boards; // the boards of the first slot, then those of the second one, and so on

private:
    Board& board_in(const std::vector<Board*>& row) const { return *row[std::min(round, row.size() - 1)]; }
    void plug_series(std::span<Board* const> row, Functions& functions);

    std::vector<std::vector<Board*>> rows; // for each slot, the boards that are put into it one after another
    size_t round = 0; // how often the boards have been replaced; this chooses the board in each slot
};

}
