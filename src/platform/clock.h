#pragma once
#include <cstdint>
#include <functional>
#include <map>

namespace platform {

// A virtual clock. Dates, ticks and the periodic timer all use it. A wait doesn't take real time: it moves this clock
// on.
class Clock {
public:
    explicit Clock(uint64_t start_ns); // nanoseconds since 1970
    // Returns the time. Each call moves the clock by 1 us, so that a loop which waits for a time comes to its end.
    uint64_t now();
    // moves the clock, and calls the timer's function once for each of its periods in between
    void wait(uint64_t ns);
    // Moves the clock by the real time that a person took to press a key. The timer's function isn't called.
    void idle(uint64_t ns);
    // sets the function of the only periodic timer; a period of 0 stops the timer
    void every(uint64_t period_ns, std::function<void()> tick);
    // calls EVENT once, during the wait that reaches its time
    void later(uint64_t ns, std::function<void()> event);

private:
    void run_tick();

    uint64_t time, next = 0, period = 0;
    std::function<void()> tick;
    std::multimap<uint64_t, std::function<void()>> events; // the key is the event's time
    bool ticking = false;
};

}
