#include "uefi/adapter/work.h"
#include <ctime>
#include <unistd.h>

namespace uefi {

namespace {

// The real time. Each access to a simulated register needs the time, so this clock reads the processor's counter. To
// ask the loader for the time would take longer than the access.
class RealTime {
public:
    RealTime() {
        constexpr uint32_t measured_us = 20'000;
        usleep(measured_us);
        const Moment end = measure();
        ns_per_tick = static_cast<double>(end.ns - start.ns) / static_cast<double>(end.ticks - start.ticks);
    }
    uint64_t now() const { // in nanoseconds since 1970
        const uint64_t ticks = __builtin_ia32_rdtsc() - start.ticks;
        return start.ns + static_cast<uint64_t>(static_cast<double>(ticks) * ns_per_tick);
    }

private:
    struct Moment {
        uint64_t ns, ticks;
    };
    // Something may delay the processor between the two clocks. So the quickest of several measurements counts.
    static Moment measure() {
        Moment result = {};
        for (uint64_t i = 0, shortest = ~uint64_t{0}; i < 8; ++i) {
            const uint64_t ticks = __builtin_ia32_rdtsc();
            timespec now;
            clock_gettime(CLOCK_REALTIME, &now);
            const uint64_t duration = __builtin_ia32_rdtsc() - ticks;
            if (duration >= shortest) continue;
            shortest = duration;
            result = {static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec), ticks};
        }
        return result;
    }

    const Moment start = measure();
    double ns_per_tick;
} real_time;

}

adapter::Clock simulated_time(real_time.now());

Work::Work() {
    ++depth;
    const uint64_t now = real_time.now(), simulated = simulated_time.now();
    if (now > simulated) simulated_time.wait(now - simulated);
}

}
