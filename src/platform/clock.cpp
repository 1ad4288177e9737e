#include "platform/clock.h"
#include <algorithm>

namespace platform {

Clock::Clock(uint64_t start_ns) : time(start_ns) {}

uint64_t Clock::now() { return time += 1000; }

void Clock::wait(uint64_t ns) {
    const uint64_t end = time + ns;
    while (period != 0 && !ticking && next <= end) {
        time = std::max(time, next);
        run_tick();
    }
    time = std::max(time, end);
}

void Clock::idle(uint64_t ns) {
    time += ns;
    next += ns;
}

void Clock::every(uint64_t period_ns, std::function<void()> new_tick) {
    period = period_ns;
    next = time + period;
    tick = std::move(new_tick);
}

void Clock::run_tick() {
    const auto running = tick; // it may replace or stop the timer
    ticking = true;
    running();
    ticking = false;

    // Periods that passed while nobody waited, or during the tick itself, aren't made up for.
    if (period != 0 && next <= time) next += ((time - next) / period + 1) * period;
}

}
