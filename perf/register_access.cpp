// What a register of the adapter costs to read: from C++, and by `reg read` in a loop of a script.
#include "../tests/bench.h"
#include "device/access.h"
#include "device/commands.h"
#include <chrono>
#include <cstdio>

namespace {

constexpr uint32_t chip_num = 0x260048;
constexpr int rounds = 3'000'000;

template <class Work> double nanoseconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / rounds;
}

}

int main() {
    Bench bench;
    bench.device();
    const double access = nanoseconds([] {
        uint32_t value = 0;
        for (int i = 0; i < rounds; ++i) dg_reg_read(chip_num, &value);
    });

    Tcl_Interp* const interp = shell::interpreter();
    Tcl_CreateObjCommand(interp, "reg", tcl_al_reg_cmd, nullptr, nullptr);
    Tcl_Eval(interp, "proc read {n} { for {set i 0} {$i < $n} {incr i} { reg read 0x260048 } }");
    const std::string call = "read " + std::to_string(rounds);
    const double command = nanoseconds([&] { Tcl_Eval(interp, call.c_str()); });
    std::printf("a register: %.0f ns; by `reg read`: %.0f ns, %.1f million a second\n", access, command,
                1000 / command);
}
