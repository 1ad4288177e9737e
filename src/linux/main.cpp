// Starts the tool as a process of Linux, with simulated adapters.
#include "linux/computer.h"
#include "platform/heap.h"
#include "tool/tool.h"
#include <csignal>

// How much memory a start needs, mostly for the Tcl variables with the names of registers and fields, and for the
// registers of the simulated chip. Asking for it in one piece halves the time of a start.
constexpr size_t heap_of_start = 18 << 20;

int main(int count, char* words[]) {
    // A process inherits ignored signals. If the tool ignored SIGCHLD, it couldn't learn whether the programs that it
    // starts succeed.
    std::signal(SIGCHLD, SIG_DFL);
    platform::expect_heap_use(heap_of_start);
    platform::Computer computer;
    tool::run(computer.host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
