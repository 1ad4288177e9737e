// What a start costs with 256 PCI functions in the host.
#include "../tests/bench.h"
#include <chrono>
#include <cstdio>

int main() {
    Bench bench;
    std::vector<std::unique_ptr<adapter::Board>> boards;
    while (bench.host.functions.size() < 256) {
        const auto folder = bench.folder / std::to_string(boards.size());
        std::filesystem::create_directories(folder);
        boards.push_back(std::make_unique<adapter::Board>(bench.clock, bench.memory, "", folder));
        boards.back()->plug_into(bench.host);
    }

    const auto start = std::chrono::steady_clock::now();
    dg_pci_scan(0xFFFFFFFF, 0xFFFFFFFF);
    const std::chrono::duration<double, std::milli> scan = std::chrono::steady_clock::now() - start;
    dg_setup_dev();
    const std::chrono::duration<double, std::milli> all = std::chrono::steady_clock::now() - start;
    std::printf("%zu functions, %zu of them adapters: scan %.2f ms, set up after %.2f ms\n",
                bench.host.functions.size(), br_devices().size(), scan.count(), all.count());
}
