#include "host/host.h"
#include "host/console.h"
#include <cassert>

namespace {

platform::Host* attached = nullptr;
int critical_depth = 0;
void (*held_work)() = nullptr;

}

void os_if_enter_critical() { ++critical_depth; }

void os_if_leave_critical() {
    if (critical_depth == 0 || --critical_depth > 0) return;

    if (held_work) host::outside_critical(held_work);
    os_if_poll_ctrl_c();
}

namespace host {

void attach(platform::Host& host) { attached = &host; }

platform::Host& current() {
    assert(attached);
    return *attached;
}

bool in_critical() { return critical_depth > 0; }

void outside_critical(void (*work)()) {
    if (in_critical()) {
        held_work = work;
        return;
    }

    // WORK may open critical sections of its own. The raised depth keeps them from being the outermost one, so Ctrl-C
    // waits until WORK is done.
    ++critical_depth;
    work();
    --critical_depth;
    held_work = nullptr; // what became due during WORK is left out
}

}
