// The time. The firmware's clock has no fractions of a second, so it is read only once. From then on, the processor's
// counter gives the time.
#include "uefi/loader/clock.h"
#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/loader.h"
#include <algorithm>
#include <chrono>

namespace uefi {

namespace {

constexpr uint64_t second = 1'000'000'000, microsecond = 1000;

uint64_t started = 0;
int64_t start_date = 0;

uint64_t since_start() { // in nanoseconds
    const uint64_t ticks = __builtin_ia32_rdtsc() - started, ticks_per_second = firmware.ticks_per_second;
    return ticks / ticks_per_second * second + ticks % ticks_per_second * second / ticks_per_second;
}

}

int64_t seconds(const EFI_TIME& date) {
    const std::chrono::sys_days day = std::chrono::year(date.Year) / date.Month / date.Day;
    return int64_t{day.time_since_epoch().count()} * 86400 + date.Hour * 3600 + date.Minute * 60 + date.Second;
}

EFI_TIME date(int64_t seconds) {
    const std::chrono::year_month_day day = std::chrono::sys_days(std::chrono::days(seconds / 86400));
    EFI_TIME date = {};
    date.Year = static_cast<UINT16>(static_cast<int>(day.year()));
    date.Month = static_cast<UINT8>(static_cast<unsigned>(day.month()));
    date.Day = static_cast<UINT8>(static_cast<unsigned>(day.day()));
    date.Hour = static_cast<UINT8>(seconds % 86400 / 3600);
    date.Minute = static_cast<UINT8>(seconds % 3600 / 60);
    date.Second = static_cast<UINT8>(seconds % 60);
    return date;
}

void start_clock() {
    // Only the shortest wait is right, because something has interrupted the others. On a busy emulated computer, the
    // processor often stands still for some milliseconds, so a wait must be short. But the firmware can end it some
    // microseconds too early or too late, which must be less than 1 %.
    constexpr uint64_t wait_us = 3'000, waits = 27;
    uint64_t shortest = ~uint64_t{0};
    for (uint64_t i = 0; i < waits; ++i) {
        started = __builtin_ia32_rdtsc();
        firmware.boot->Stall(wait_us);
        shortest = std::min<uint64_t>(shortest, __builtin_ia32_rdtsc() - started);
    }
    firmware.ticks_per_second = shortest * 1'000'000 / wait_us;

    EFI_TIME now = {};
    if (firmware.table->RuntimeServices->GetTime(&now, nullptr) == EFI_SUCCESS) start_date = seconds(now);
}

int64_t get_time(uint64_t clock, timespec& time) {
    const uint64_t passed = since_start();
    time = {static_cast<time_t>(passed / second), static_cast<long>(passed % second)};
    if (clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE) time.tv_sec += start_date;
    return 0;
}

int64_t get_date() {
    timespec now;
    get_time(CLOCK_REALTIME, now);
    return now.tv_sec;
}

int64_t wait(const timespec& time) {
    constexpr uint64_t longest = 1'000 * microsecond; // Ctrl-C is noticed after this time
    const uint64_t end =
        since_start() + static_cast<uint64_t>(time.tv_sec) * second + static_cast<uint64_t>(time.tv_nsec);
    for (uint64_t now = since_start(); now < end; now = since_start()) {
        look_for_ctrl_c();
        if (ctrl_c_pressed()) return -EINTR;
        firmware.boot->Stall(std::min(end - now, longest) / microsecond);
    }
    return 0;
}

}
