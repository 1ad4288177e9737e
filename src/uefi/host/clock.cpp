#include "uefi/host/clock.h"
#include <algorithm>
#include <ctime>

namespace platform {

namespace {

constexpr uint64_t second = 1'000'000'000;

void sleep(uint64_t ns) {
    const timespec time = {static_cast<time_t>(ns / second), static_cast<long>(ns % second)};
    clock_nanosleep(CLOCK_MONOTONIC, 0, &time, nullptr); // may end early, after Ctrl-C
}

}

uint64_t RealClock::now() {
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    return static_cast<uint64_t>(time.tv_sec) * second + static_cast<uint64_t>(time.tv_nsec);
}

void RealClock::wait(uint64_t ns) {
    uint64_t time = now();
    for (const uint64_t end = time + ns;; time = now()) {
        const bool ticks = period != 0 && !ticking;
        if (ticks && next <= time) {
            run_tick();
            time = now();
        }
        if (time >= end) return;
        sleep((ticks ? std::clamp(next, time, end) : end) - time);
    }
}

void RealClock::every(uint64_t period_ns, std::function<void()> new_tick) {
    period = period_ns;
    next = now() + period;
    tick = std::move(new_tick);
}

void RealClock::run_tick() {
    const auto running = tick; // a copy, because the function may replace or stop the timer
    ticking = true;
    running();
    ticking = false;
    next = now() + period;
}

}
