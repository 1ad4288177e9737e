#include "uefi/adapter/work.h"
#include <ctime>

namespace uefi {

namespace {

// The driver reads the processor's counter and the date when it starts.
const uint64_t start_ticks = __builtin_ia32_rdtsc();
const uint64_t start_ns = static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000;

const double ns_per_tick = 1e9 / static_cast<double>(firmware().ticks_per_second);

// Returns the real time in nanoseconds since 1970. Each access to a simulated register needs the time, so this function
// reads the processor's counter. To ask the loader for the time would take longer than the access.
uint64_t real_time() {
    return start_ns + static_cast<uint64_t>(static_cast<double>(__builtin_ia32_rdtsc() - start_ticks) * ns_per_tick);
}

}

adapter::Clock simulated_time(start_ns);

Work::Work() {
    ++depth;
    const uint64_t now = real_time(), simulated = simulated_time.now();
    if (now > simulated) simulated_time.wait(now - simulated);
}

}
