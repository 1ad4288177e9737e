// What a load and an unload cost, with the default rings and buffers, on each road.
#include "../tests/bench.h"
#include "driver/life_cycle.h"
#include <cstdio>
#include <ctime>

namespace {

double milliseconds(lm_device& device, int rounds) {
    const std::clock_t start = std::clock();
    for (int round = 0; round < rounds; ++round) {
        if (um_init_drv(device) != 0 || um_start_drv(device) != 0 || um_unload_drv(device) != 0) std::exit(1);
    }
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / rounds;
}

}

int main() {
    Bench bench("", 512 << 20);
    lm_device& device = bench.device();
    for (const uint32_t mode : {0u, 1u}) {
        hwrm_set_mode(device, mode);
        const double first = milliseconds(device, 1);
        std::printf("load and unload, %s: the first %.1f ms, then %.1f ms of processor time\n",
                    mode ? "by the firmware" : "direct", first, milliseconds(device, 200));
    }
}
