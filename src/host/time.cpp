#include "host/time.h"
#include "host/console.h"
#include "host/host.h"
#include <algorithm>

namespace {

constexpr uint64_t polled_step_ns = 100'000;
// The longest part of a wait. Between two parts, Ctrl-C is handled, even if the timer's function has much to do.
constexpr uint64_t longest_step_ns = 1'000'000'000;

void (*poll_hook)() = nullptr;
bool polling = false;

void wait(uint64_t ns) {
    os_if_poll_ctrl_c();

    while (ns > 0) {
        const uint64_t step = std::min(ns, poll_hook ? polled_step_ns : longest_step_ns);
        host::current().clock.wait(step);
        host::poll();
        os_if_poll_ctrl_c();
        ns -= step;
    }
}

}

void os_if_mdelay(uint32_t ms) { wait(ms * uint64_t{1'000'000}); }

void os_if_udelay(uint32_t us) { wait(us * uint64_t{1000}); }

uint64_t os_if_read_cycles() { return host::current().clock.now(); }

uint64_t os_if_get_elapsed_ms(uint64_t start) {
    os_if_poll_ctrl_c();
    return (os_if_read_cycles() - start) / 1'000'000;
}

namespace host {

void set_poll_hook(void (*hook)()) { poll_hook = hook; }

bool poll() {
    if (polling || !poll_hook) return false;

    polling = true;
    poll_hook();
    polling = false;
    return true;
}

}
