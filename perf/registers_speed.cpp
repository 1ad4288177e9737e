// How long a register takes to decode, beside the snprintf of the same text, and the names and constants at start-up.
#include <chrono>
#include <cstdio>

#include <tcl.h>

#include "registers/registers.h"
#include "registers/tables.h"

namespace {
constexpr int rounds = 200000;
constexpr uint32_t value = 0x127;

template <class Work> double nanoseconds(int count, Work work) {
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < count; i++) work();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / count;
}

template <class... Numbers> void compare(uint32_t address, const char* format, Numbers... numbers) {
    char text[REGDEC_TEXT_SIZE];
    std::snprintf(text, sizeof text, format, address, value, numbers...);
    if (regdec_decode_reg(address, value) != text) std::printf("0x%x: another text\n", address);

    double printed = nanoseconds(rounds, [&] { std::snprintf(text, sizeof text, format, address, value, numbers...); });
    double decoded = nanoseconds(rounds, [&] { regdec_decode_reg(address, value); });
    std::printf("0x%07x: decoded in %.0f ns, printed in %.0f ns, ratio %.2f\n", address, decoded, printed,
                decoded / printed);
}
}

int main() {
    compare(0x4031000, "\nCLKCTRL_CLK_CORE_DISABLE: %05x=%08x(ACCESS:RW  DataWidth:32)\n");
    compare(0x4010348,
            "\nIPC_CHIP_TOP: %05x=%08x(ACCESS:  DataWidth:9)\nMulti Field Register. %-40s 0x%x (%d decimal)"
            "  %-40s 0x%x (%d decimal)\n",
            "\n    Debug\n      debug_cm (5:0) :", 0x27, 39, "\n    Debug\n      debug_byp (8:8) :", 1, 1);

    Tcl_FindExecutable(nullptr);
    Tcl_Interp* interp = Tcl_CreateInterp();
    double arrays = nanoseconds(1, [&] {
        regmap_init_pcie_array(interp);
        regmap_init_blk_arrays(interp);
    });
    double constants = nanoseconds(1, [&] {
        for (uint32_t i = 0; i < registers::constants_script_count; i++) {
            registers::set_field_constants(interp, registers::pooled(registers::constants_scripts[i].name));
        }
    });
    std::printf("start-up: name arrays %.1f ms, field constants %.1f ms\n", arrays / 1e6, constants / 1e6);
    Tcl_DeleteInterp(interp);
}
