// Helpers for the listings of the debug commands: titles, times, rates, and the pause in a long listing.
#pragma once
#include "formats/bits.h"
#include <string>

void cdbg_print_title(const char* fill, const char* title);

// These functions format a number as a text, which the caller prints as a part of its line.
std::string cdbg_fmt_rate(uint64_t previous, uint64_t current, uint32_t ms); // "2999K/s"
std::string cdbg_fmt_duration(uint32_t ms);                                  // "999ms", "1.000s"
std::string cdbg_fmt_usec(uint32_t us);
std::string cdbg_fmt_uptime(uint32_t seconds);             // "  1D 1H 1M 1S"
std::string rodod_fmt_uptime(uint32_t now, uint32_t then); // both times in tenths of a second: " 1 min 0.5 sec ago\n"

inline uint32_t cdbg_get_bits(std::span<const uint32_t> dwords, uint32_t position, uint32_t width) {
    return static_cast<uint32_t>(formats::get(dwords, {static_cast<uint16_t>(position), static_cast<uint8_t>(width)}));
}

namespace debug {

// Prints PROMPT and waits for a key. Does nothing if nobody is there to press one, as in a script.
void pause(const char* prompt);

[[noreturn]] void give_up(const std::string& reason); // prints REASON, and throws a failure without a text

}
