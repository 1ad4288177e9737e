// Prints the trace of the lower modules. A line is printed if its level and its class are switched on.
#pragma once
#include "platform/platform.h"
#include <cstdarg>
#include <cstdint>
#include <source_location>

// Each line of the trace has a code. Bits 0 to 7 of the code are the line's level: 1 means an error. Bits 8 to 31 are
// the classes that the line belongs to.
inline constexpr uint32_t trace_error = 0xFFFFFF01, trace_warning = 0xFFFFFF02, trace_verbose = 0xFFFFFF03;

// FORMAT can contain %d, %u, %x, %p, %s and %%, each with a width. Numbers have 32 bits.
void os_if_trace_printf(uint32_t code, const char* format, ...) __attribute__((format(printf, 2, 3)));
void os_if_trace_flush_ring();

namespace host {

struct trace_point {
    uint32_t code;
    std::source_location at;
    trace_point(uint32_t level_and_classes, std::source_location place = std::source_location::current())
        : code(level_and_classes), at(place) {}
};

// Prints one line: the place in the source, the PCI function (or none, if DEVICE is null) and the message.
void trace(trace_point point, const platform::Location* device, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void vtrace(trace_point point, const platform::Location* device, const char* format, va_list& arguments);

using trace_output = void (*)(std::string_view text);
trace_output set_trace_output(trace_output write); // Returns the previous output, which is the console at first.

}
