// Runs the tool several times with the same simulated board, which stays switched on from one run to the next. So this
// program shows what a run leaves in the board. The tool itself has a newly switched on board at each start on Linux.
//
// Each argument is one run. Its first line is a command line, such as "tdwxmt -sysop -no_swap", and the other lines are
// the input. The program returns the last run's exit code.
#include "adapter/board.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include "linux/process.h"
#include "linux/simulated_memory.h"
#include "linux/terminal.h"
#include "tool/tool.h"
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <iterator>
#include <new>
#include <sstream>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The memory of all C++ objects. Each run is a process of its own, but all runs share this memory, so the board is the
// same for all. What a run leaves here is never freed.
struct Heap {
    static constexpr size_t size = size_t{4} << 30, header = 16;

    void* take(size_t bytes) {
        const auto kind = static_cast<size_t>(std::bit_width(bytes + header - 1)); // the block has 2^kind bytes
        if (void* const block = free[kind]) {
            free[kind] = *static_cast<void**>(block);
            return block;
        }
        char* const block = next;
        next += size_t{1} << kind;
        if (next > reinterpret_cast<char*>(this) + size) std::abort();
        *reinterpret_cast<size_t*>(block) = kind;
        return block + header;
    }
    void give(void* block) {
        void*& first = free[*reinterpret_cast<size_t*>(static_cast<char*>(block) - header)];
        *static_cast<void**>(block) = first;
        first = block;
    }

    char* next;
    void* free[64];
};

Heap& heap() {
    static Heap* const shared = [] {
        void* const memory =
            mmap(nullptr, Heap::size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) std::abort();
        Heap* const made = static_cast<Heap*>(memory);
        made->next = static_cast<char*>(memory) + 4096;
        return made;
    }();
    return *shared;
}

bool run_has_ended = false;

// Runs the tool in a new process, and returns its exit code.
int run(platform::Host& host, const std::string& text) {
    std::FILE* const input = std::tmpfile();
    const size_t first_line = std::min(text.find('\n'), text.size());
    std::fputs(text.c_str() + first_line, input);
    std::rewind(input);
    const pid_t child = fork();
    if (child == 0) {
        // Each run has its own copy of the global objects, but they all point to the same memory. So it must not be
        // freed when the first run destroys its copy.
        std::atexit([] { run_has_ended = true; });
        dup2(fileno(input), STDIN_FILENO);
        std::istringstream line(text.substr(0, first_line));
        std::vector<std::string> words{std::istream_iterator<std::string>(line), {}};
        std::vector<char*> pointers;
        for (std::string& word : words) pointers.push_back(word.data());
        tool::run(host, words[0] == "tdwxmt" ? tool::program::production : tool::program::bench, pointers);
    }
    int status = 0;
    waitpid(child, &status, 0);
    std::fclose(input);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Prints a message if the board can still access the computer's memory after a run, or if the firmware still has rings
// there. Other programs may use this memory by then.
void check_dma(const platform::Host& host, const adapter::Board& board) {
    if (const size_t ids = board.ids_taken()) std::printf("The firmware still has %zu rings and the like.\n", ids);
    for (const auto& function : host.functions) {
        uint32_t vendor = 0, command = 0;
        function->config_read(pci_cfg::vendor_id, 2, vendor);
        function->config_read(pci_cfg::command, 2, command);
        if (vendor == maker::vendor_id && command & pci_cfg::bus_master)
            std::printf("Function %d can still use the computer's memory.\n", function->location().function);
    }
}

}

// The sanitisers have own versions of all these functions, so each of them must be replaced.
void* operator new(size_t size) { return heap().take(size); }
void* operator new[](size_t size) { return heap().take(size); }
void* operator new(size_t size, const std::nothrow_t&) noexcept { return heap().take(size); }
void* operator new[](size_t size, const std::nothrow_t&) noexcept { return heap().take(size); }
void operator delete(void* block) noexcept {
    if (block && !run_has_ended) heap().give(block);
}
void operator delete(void* block, size_t) noexcept { operator delete(block); }
void operator delete[](void* block) noexcept { operator delete(block); }
void operator delete[](void* block, size_t) noexcept { operator delete(block); }

int main(int count, char* words[]) {
    auto& clock = *new adapter::Clock(static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000);
    platform::SimulatedMemory memory{512 << 20};
    platform::Terminal console{clock};
    platform::Process system;
    platform::Host host{clock, memory, console, system};
    const char* const name = std::getenv("TDWX_BOARD");
    auto& board = *new adapter::Board(clock, memory, name ? name : "", ".");
    board.plug_into(host.functions, host.serial);

    int code = 0;
    for (int i = 1; i < count; ++i) {
        code = run(host, words[i]);
        clock.every(0, {});
        check_dma(host, board);
        std::fflush(stdout);
    }
    return code;
}
