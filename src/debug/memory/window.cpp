#include "debug/memory/window.h"
#include "device/access.h"
#include "shell/print.h"

namespace {

int check_presence() {
    if (device::answers()) return 0;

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
