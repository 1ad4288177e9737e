#include "adapter/simulation.h"
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <sstream>

namespace adapter {

Simulation::Simulation() : clock(static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000) {
    const char* const named = std::getenv("TDWX_BOARD");
    std::istringstream all(named ? named : "");
    do {
        std::string words;
        std::getline(all, words, '+');
        Board& board = boards.emplace_back(clock, memory, words, ".", static_cast<uint8_t>(boards.size()));
        if (!board.error().empty()) {
            std::fprintf(stderr, "TDWX_BOARD: %s\n", board.error().c_str());
            std::exit(1);
        }
        board.plug_into(host);
    } while (all.good());
}

}
