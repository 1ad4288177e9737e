#pragma once
#include <cstdint>
#include <functional>
#include <map>

namespace platform {

// One virtual time for dates, ticks and the timer: waits return at once, and move it.
class Clock {
public:
    explicit Clock(uint64_t start_ns);                          // since 1970
    uint64_t now();                                             // a reading takes 1 us, so no loop on it spins for ever
    void wait(uint64_t ns);                                     // the timer runs once for each of its periods inside
    void idle(uint64_t ns);                                     // real time that a person took; the timer doesn't run
    void every(uint64_t period_ns, std::function<void()> tick); // the one periodic timer; period 0 stops it
    void later(uint64_t ns, std::function<void()> event);       // once, inside the wait that reaches its time

private:
    void run_tick();

    uint64_t time, next = 0, period = 0;
    std::function<void()> tick;
    std::multimap<uint64_t, std::function<void()>> events; // by their time
    bool ticking = false;
};

}
