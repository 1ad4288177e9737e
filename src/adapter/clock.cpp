#include "adapter/clock.h"
#include <algorithm>

namespace adapter {

Clock::Clock(uint64_t start_ns) : time(start_ns) {}

uint64_t Clock::now() { return time += 1000; }

void Clock::wait(uint64_t ns) {
    const uint64_t end = time + ns;
    for (;;) {
        const uint64_t tick_time = period != 0 && !ticking ? next : UINT64_MAX;
        const uint64_t event_time = events.empty() ? UINT64_MAX : events.begin()->first;
        if (std::min(tick_time, event_time) > end) break;

        time = std::max(time, std::min(tick_time, event_time));
        if (tick_time < event_time) {
            run_tick();
        } else {
            events.extract(events.begin()).mapped()();
        }
    }
    time = std::max(time, end);
}

void Clock::begin_command() {
    constexpr uint64_t time_of_command = 100'000;
    wait(time_of_command);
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

void Clock::later(uint64_t ns, std::function<void()> event) { events.emplace(time + ns, std::move(event)); }

void Clock::run_tick() {
    const auto running = tick; // a copy, because the function may replace or stop the timer
    ticking = true;
    running();
    ticking = false;

    // Periods that have passed without a wait, or during the timer's own function, are left out.
    if (period != 0 && next <= time) next += ((time - next) / period + 1) * period;
}

}
