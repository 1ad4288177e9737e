#include "host/console.h"
#include "host/host.h"
#include "host/time.h"
#include "platform/interrupt.h"
#include <cstdlib>
#include <utility>

namespace {

// The name of the driver that the host itself uses for these adapters. It has to be unloaded, because it and the tool
// would disturb each other.
constexpr std::string_view maker_driver = "Corvaine";

void (*ctrl_c_handler)() = nullptr;
int holds = 0;
bool ending = false; // prevents a second call, because the handler may itself wait or read keys

void end_by_ctrl_c() {
    if (std::exchange(ending, true)) return;

    if (ctrl_c_handler) ctrl_c_handler();
    std::exit(1);
}

}

int os_if_console_getkey() {
    platform::Console& console = host::current().console;
    while (host::poll() && !console.key_waiting(1)) os_if_poll_ctrl_c();
    const int key = console.key();

    if (console.keyboard() && key == key_ctrl_c) end_by_ctrl_c(); // from a pipe, this character is ordinary data
    os_if_poll_ctrl_c();
    return key;
}

bool os_if_console_kbhit() { return host::current().console.key_waiting(0); }

void os_if_attach_ctrl_c_handler(void (*handler)()) { ctrl_c_handler = handler; }

void os_if_poll_ctrl_c() {
    if (platform::interrupted() && holds == 0 && !host::in_critical()) end_by_ctrl_c();
}

int os_if_unload_drv() {
    platform::Host& host = host::current();
    host.console.clear();

    int status = 0;
    for (const platform::Driver& driver : host.drivers) {
        if (!driver.name.starts_with(maker_driver) || driver.unload()) continue;
        host.console.write("Failed to unload Corvaine UEFI Driver\n");
        status = -1;
    }
    return status;
}

host::hold_ctrl_c::hold_ctrl_c() {
    if (holds++ == 0) host::current().system.hold_endings(true);
}

host::hold_ctrl_c::~hold_ctrl_c() {
    if (--holds == 0) host::current().system.hold_endings(false);
    os_if_poll_ctrl_c();
}
