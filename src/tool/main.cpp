// Starts the tool with a simulated adapter.
#include "adapter/simulation.h"
#include "tool/tool.h"

int main(int count, char* words[]) {
    adapter::Simulation simulation;
    tool::run(simulation.host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
