#include "debug/text.h"
#include "debug/structures/values.h"
#include "debug/target.h"
#include "shell/console/console.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include "shell/util.h"
#include <cmath>
#include <cstring>

namespace {

std::string repeated(const char* fill, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += fill;
    return text;
}

// Returns how many whole UNITs fit into REST, and leaves only the remainder in REST.
uint32_t take(uint32_t& rest, uint32_t unit) {
    const uint32_t count = rest / unit;
    rest %= unit;
    return count;
}

}

void cdbg_print_title(const char* fill, const char* title) {
    const int length = static_cast<int>(std::strlen(title)), left = 38 - length / 2;
    say("%s[ %s ]%s\n", repeated(fill, left).c_str(), title, repeated(fill, left - length % 2).c_str());
}

std::string cdbg_fmt_rate(uint64_t previous, uint64_t current, uint32_t ms) {
    const double rate = ms ? std::floor(static_cast<double>(current - previous) / ms * 1000 + 0.5) : 0;
    const char* unit = "";
    const uint64_t scaled = scale_by_1000(rate < 0x1p64 ? static_cast<uint64_t>(rate) : UINT64_MAX, unit);
    return std::to_string(scaled) + unit + "/s";
}

std::string cdbg_fmt_duration(uint32_t ms) {
    return ms < 1000 ? format("%ums", ms) : format("%u.%03us", ms / 1000, ms % 1000);
}

std::string cdbg_fmt_usec(uint32_t us) {
    if (us < 1000) return format("%uus", us);
    if (us < 1'000'000) return format("%u.%03ums", us / 1000, us % 1000);
    return format("%u.%06us", us / 1'000'000, us % 1'000'000);
}

std::string cdbg_fmt_uptime(uint32_t seconds) {
    if (seconds == UINT32_MAX) return "-1";

    std::string text;
    if (const uint32_t years = take(seconds, 365 * 86'400)) text += format("%uY", years);
    if (const uint32_t days = take(seconds, 86'400)) text += format("%3uD", days);
    if (const uint32_t hours = take(seconds, 3600)) text += format("%2uH", hours);
    const uint32_t minutes = take(seconds, 60);
    return text + (minutes ? format("%2uM", minutes) : "   ") + format("%2uS", seconds);
}

std::string rodod_fmt_uptime(uint32_t now, uint32_t then) { return debug::elapsed(now - then) + " ago\n"; }

void debug::pause(const char* prompt) {
    if (shell::may_pause()) dg_os_prompt_getkey(prompt); // in a script, the key would be taken from the next command
}

void debug::give_up(const std::string& reason) {
    shell::print(reason);
    throw failure{};
}
