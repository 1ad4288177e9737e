// The trace of the lower rooms: a line that passes level and mask goes through a ring to the console.
#pragma once
#include "platform/platform.h"
#include <cstdarg>
#include <cstdint>
#include <source_location>

// Bits 0-7 of a code: level, 1 for errors. Bits 8-31: classes.
inline constexpr uint32_t trace_error = 0xFFFFFF01, trace_warning = 0xFFFFFF02, trace_verbose = 0xFFFFFF03;

// Formats know %d, %u, %x, %p, %s and %%, numbers of 32 bits, and a width.
void os_if_trace_printf(uint32_t code, const char* format, ...) __attribute__((format(printf, 2, 3)));
void os_if_trace_flush_ring();

namespace host {

struct trace_point {
    uint32_t code;
    std::source_location at;
    trace_point(uint32_t level_and_classes, std::source_location place = std::source_location::current())
        : code(level_and_classes), at(place) {}
};

// One line: where in the source, which function (null: none), the message.
void trace(trace_point point, const platform::Location* device, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void vtrace(trace_point point, const platform::Location* device, const char* format, va_list& arguments);

using trace_output = void (*)(std::string_view text);
trace_output set_trace_output(trace_output write); // answers the one before; at first that is the console

}
