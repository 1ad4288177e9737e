#include "adapter/simulation.h"
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace adapter {

namespace {

const char* board_words() {
    const char* const words = std::getenv("TDWX_BOARD");
    return words ? words : "";
}

}

Simulation::Simulation()
    : clock(static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000), board(clock, memory, board_words(), ".") {
    if (!board.error().empty()) {
        std::fprintf(stderr, "TDWX_BOARD: %s\n", board.error().c_str());
        std::exit(1);
    }
    board.plug_into(host);
}

}
