// Starts the tool as a process of Linux, with simulated adapters.
#include "linux/computer.h"
#include "tool/tool.h"

int main(int count, char* words[]) {
    platform::Computer computer;
    tool::run(computer.host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
