// What it costs to load a SerDes core's microcode through the port macro and check it: nearly all of a power-up.
#include "../tests/bench.h"
#include "port/pm_intf.h"
#include "port/serdes/micro.h"
#include <cstdio>
#include <ctime>

namespace {

constexpr int rounds = 50;

void measure(const char* board, const serdes::pmd_family& family) {
    Bench bench(board);
    const phyhub_bus_t bus = {
        .read = pm_intf_bus_read, .write = pm_intf_bus_write, .flags = PHYHUB_BUS_MERGES | PHYHUB_BUS_TAKES_AER};
    int status = 0;
    const serdes::lanes core({.user = &bench.device(), .bus = &bus, .lane_mask = 1, .phy_address = 1}, status);

    const std::clock_t start = std::clock();
    for (int i = 0; i < rounds; ++i) {
        ucode_load(family, core, family.micro.image().bytes);
        uc_reset_set(family, core, false);
        ucode_crc_verify(family, core, family.micro.image());
    }
    const double ms = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / rounds;
    std::printf("%s: %.1f ms, status %d\n", board, ms, status);
}

}

int main() {
    measure("nimbra", serdes::qscf_pmd);
    measure("skarrow", serdes::kavrel16_pmd);
}
