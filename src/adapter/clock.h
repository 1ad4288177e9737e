#pragma once
#include "platform/platform.h"
#include <map>

namespace adapter {

// The clock of the simulation. A wait doesn't take real time: it moves this clock on.
class Clock : public platform::Clock {
public:
    explicit Clock(uint64_t start_ns); // nanoseconds since 1970
    // Returns the time. Each call moves the clock by 1 us, so that a loop which waits for a time comes to its end.
    uint64_t now() override;
    // Moves the clock by NS nanoseconds. Calls the functions that every() and later() have registered for this time.
    void wait(uint64_t ns) override;
    void every(uint64_t period_ns, std::function<void()> tick) override;
    void begin_command() override;
    // Moves the clock by the real time that a person took to press a key. Doesn't call the function of every().
    void idle(uint64_t ns);
    // Calls EVENT once, NS nanoseconds from now. wait() makes this call, so it is late if nobody waits.
    void later(uint64_t ns, std::function<void()> event);

private:
    void run_tick();

    uint64_t time, next = 0, period = 0;
    std::function<void()> tick;
    std::multimap<uint64_t, std::function<void()>> events; // the key is the event's time
    bool ticking = false;
};

}
