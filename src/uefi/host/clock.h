#pragma once
#include "platform/platform.h"

namespace platform {

// The time of the computer. Waits take real time. The timer's function runs only during waits, so the code between two
// waits needs no protection from it.
class RealClock : public Clock {
public:
    uint64_t now() override;
    void wait(uint64_t ns) override;
    void every(uint64_t period_ns, std::function<void()> tick) override;
    void begin_command() override { wait(0); }

private:
    void run_tick();

    uint64_t period = 0, next = 0; // the next tick, by the same clock as now()
    std::function<void()> tick;
    bool ticking = false;
};

}
