#include "host/trace.h"
#include "host/host.h"
#include "host/ring.h"
#include <cctype>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

namespace {

constexpr uint32_t trace_level = 1, trace_mask = 0xFFFFFF00;
constexpr size_t longest_message = 255; // a longer message isn't printed at all

os_if_ring_t ring;
void (*output)(std::string_view text) = nullptr;

bool passes(uint32_t code) { return (code & trace_mask) != 0 && (code & 0xFF) <= trace_level; }

std::string hex(uint32_t value) {
    char digits[8];
    return {digits, std::to_chars(digits, std::end(digits), value, 16).ptr};
}

std::string padded(char conversion, size_t width, char pad, va_list& arguments) {
    std::string sign, value;
    switch (conversion) {
    case 'd': {
        const int64_t number = va_arg(arguments, int);
        if (number < 0) sign = "-"; // the sign is printed before the fill characters
        value = std::to_string(std::abs(number));
        break;
    }
    case 'u': value = std::to_string(va_arg(arguments, unsigned)); break;
    case 'x':
    case 'X': value = hex(va_arg(arguments, unsigned)); break;
    case 'p': value = hex(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(va_arg(arguments, void*)))); break;
    case 's': {
        const char* const text = va_arg(arguments, const char*);
        value = text ? text : "(null)";
        break;
    }
    case '%': return "%";
    default: return "";
    }

    const size_t length = sign.size() + value.size();
    return sign + std::string(width > length ? width - length : 0, pad) + value;
}

std::string os_if_trace_format(const char* format, va_list& arguments) {
    std::string text;
    while (*format) {
        if (*format != '%') {
            text += *format++;
            continue;
        }

        const char pad = *++format == '0' ? '0' : ' ';
        size_t width = 0;
        while (std::isdigit(static_cast<unsigned char>(*format)))
            width = width * 10 + static_cast<size_t>(*format++ - '0');
        if (*format) text += padded(*format++, width, pad, arguments);
    }
    return text;
}

// Adds TEXT to the buffer. What finds no room there is lost.
void store(std::string_view text) {
    for (auto room = ring.room(); !text.empty() && !room.empty(); room = ring.room()) {
        const size_t count = text.copy(reinterpret_cast<char*>(room.data()), room.size());
        ring.put(count);
        text.remove_prefix(count);
    }
}

void print(uint32_t code, const char* format, va_list& arguments) {
    if (!passes(code)) return;

    const std::string text = os_if_trace_format(format, arguments);
    if ((code & 0xFF) != 0 && text.size() <= longest_message) store(text);
    os_if_trace_flush_ring();
}

}

void os_if_trace_printf(uint32_t code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    print(code, format, arguments);
    va_end(arguments);
}

void os_if_trace_flush_ring() {
    while (!ring.empty()) {
        const auto waiting = ring.waiting();
        const std::string_view text(reinterpret_cast<const char*>(waiting.data()), waiting.size());
        ring.take(waiting.size());

        if (output)
            output(text);
        else
            host::current().console.write(text);
    }
}

namespace host {

void trace(trace_point point, const platform::Location* device, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vtrace(point, device, format, arguments);
    va_end(arguments);
}

void vtrace(trace_point point, const platform::Location* device, const char* format, va_list& arguments) {
    if (!passes(point.code)) return;

    const char* const path = point.at.file_name();
    const char* const slash = std::strrchr(path, '/');
    os_if_trace_printf(point.code, "TrLv<%d>, %s (%4d): ", point.code & 0xFF, slash ? slash + 1 : path,
                       point.at.line());
    if (device) {
        os_if_trace_printf(point.code, "%04x:%02x:%02x.%x: ", device->segment, device->bus, device->device,
                           device->function);
    } else {
        os_if_trace_printf(point.code, "NULL: ");
    }
    print(point.code, format, arguments);
}

trace_output set_trace_output(trace_output write) { return std::exchange(output, write); }

}
