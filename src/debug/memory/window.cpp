#include "debug/memory/window.h"
#include "chip/chip_id.h"
#include "device/access.h"
#include "shell/print.h"

namespace {

// No chip has all ones for its release.
int check_presence() {
    uint32_t release = 0;
    if (dg_reg_read(GRC_EMULATION_RELEASE_ID, &release) == 0 && release != UINT32_MAX) return 0;

    say("The adapter has stopped answering.\n");
    return -1;
}

}

int debug::window_read(uint32_t offset, std::span<uint32_t> out) {
    for (uint32_t& dword : out) {
        if (const int status = dg_reg_read(offset, &dword)) return status;
        offset += 4;
    }
    return !out.empty() && out.back() == UINT32_MAX ? check_presence() : 0;
}

int debug::window_write(uint32_t offset, std::span<const uint32_t> data) {
    for (const uint32_t dword : data) {
        if (const int status = dg_reg_write(offset, dword)) return status;
        offset += 4;
    }
    return check_presence();
}
