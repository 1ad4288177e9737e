#include "host/intr.h"
#include "host/host.h"
#include "host/trace.h"
#include <algorithm>
#include <vector>

namespace {

constexpr uint64_t timer_period_ns = 100'000;
constexpr uint32_t trace_detached = 0x103;

struct routine {
    uint8_t irq;
    isr_handler handler;
    void* context;
    bool operator==(const routine&) const = default;
};

std::vector<routine> routines; // sorted by interrupt line, then in the order in which they were attached

uint8_t fold(uint8_t irq) { return irq > 15 ? static_cast<uint8_t>(irq % 15) : irq; }

void os_if_isr_dispatch() {
    for (size_t i = 0; i < routines.size(); ++i) { // by index, because a handler may detach itself
        const routine due = routines[i];
        due.handler(due.context);
    }
}

}

int os_if_attach_isr(uint8_t irq, isr_handler handler, void* context) {
    irq = fold(irq);
    if (routines.empty()) {
        host::current().clock.every(timer_period_ns, [] { host::outside_critical(os_if_isr_dispatch); });
    }

    const auto after = std::ranges::upper_bound(routines, irq, {}, &routine::irq);
    routines.insert(after, {irq, handler, context});
    return 0;
}

int os_if_detach_isr(uint8_t irq, isr_handler handler, void* context) {
    irq = fold(irq);
    if (std::ranges::find(routines, irq, &routine::irq) == routines.end()) return -1;

    const auto attached = std::ranges::find(routines, routine{irq, handler, context});
    if (attached == routines.end()) {
        host::trace(trace_error, nullptr, "No ISR has been detached from IRQ%d\n", irq);
        return -1;
    }

    routines.erase(attached);
    if (routines.empty()) host::current().clock.every(0, {});
    host::trace(trace_detached, nullptr, "Detached IRQ%d ISR\n", irq);
    return 0;
}

void os_if_isr_cleanup() {
    routines.clear();
    host::current().clock.every(0, {});
}
