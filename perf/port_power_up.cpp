// What `lmdev init_pm` costs: a power-up of the port macro with its microcode load, up to the link.
#include "../tests/bench.h"
#include "chip/manuf.h"
#include "port/bring_up.h"
#include <cstdio>
#include <ctime>

int main() {
    constexpr int rounds = 50;
    for (const char* board : {"nimbra", "skarrow", "quillet"}) {
        Bench bench(board);
        lm_device& device = bench.device();
        lm_read_dev_info(device);

        const std::clock_t start = std::clock();
        for (int i = 0; i < rounds; ++i) um_hw_pm_reset(device);
        const double ms = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / rounds;
        std::printf("%s: %.1f ms, link %s\n", board, ms, device.link.link_state == chip::link_up ? "up" : "down");
    }
}
