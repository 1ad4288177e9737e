// The tool on a simulated host. TDWX_BOARD names the board that stands in for the adapters, and its faults.
#include "adapter/board.h"
#include "platform/terminal.h"
#include "tool/tool.h"
#include <cstdio>
#include <cstdlib>
#include <ctime>

int main(int count, char* words[]) {
    const char* const name = std::getenv("TDWX_BOARD");
    platform::Clock clock(static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000);
    platform::Arena memory(512 << 20);
    platform::Terminal console(clock);
    platform::Host host{clock, memory, console};
    adapter::Board board(clock, memory, name ? name : "", ".");
    if (!board.error().empty()) {
        std::fprintf(stderr, "TDWX_BOARD: %s\n", board.error().c_str());
        return 1;
    }
    board.plug_into(host);
    tool::run(host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
