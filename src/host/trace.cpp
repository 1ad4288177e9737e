#include "host/trace.h"
#include "host/host.h"
#include "host/ring.h"
#include <cctype>
#include <charconv>
#include <cstring>

namespace {

constexpr uint32_t trace_level = 1, trace_mask = 0xFFFFFF00;
constexpr size_t longest_message = 256;

os_if_ring_t ring;
void (*output)(std::string_view text) = nullptr;

bool passes(uint32_t code) { return (code & trace_mask) != 0 && (code & 0xFF) <= trace_level; }
void print(uint32_t code, const char* format, va_list arguments);
void store(std::string_view text);

// The text of one message; once something didn't fit, it takes no more.
struct message {
    char* out;
    size_t room, length = 0;
    bool fits = true;

    void add(std::string_view text);
    void fill(size_t count, char character);
};

void add_argument(message& text, char conversion, size_t width, char pad, va_list& arguments);
void add_number(message& text, uint32_t value, int base, size_t width, char pad);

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

int os_if_trace_format(char* out, size_t size, const char* format, va_list arguments) {
    if (size == 0) return 0;

    message text = {out, size - 1};
    va_list rest;
    va_copy(rest, arguments);
    while (*format) {
        const size_t plain = std::strcspn(format, "%");
        text.add({format, plain});
        format += plain;
        if (*format != '%') break;

        const char pad = *++format == '0' ? '0' : ' ';
        size_t width = 0;
        while (std::isdigit(static_cast<unsigned char>(*format)))
            width = width * 10 + static_cast<size_t>(*format++ - '0');
        if (*format) add_argument(text, *format++, width, pad, rest);
    }
    va_end(rest);

    if (!text.fits) text.length = 0;
    out[text.length] = '\0';
    return static_cast<int>(text.length);
}

namespace host {

void trace(trace_point point, const platform::Location* device, const char* format, ...) {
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

    va_list arguments;
    va_start(arguments, format);
    print(point.code, format, arguments);
    va_end(arguments);
}

void set_trace_output(void (*write)(std::string_view text)) { output = write; }

}

namespace {

void print(uint32_t code, const char* format, va_list arguments) {
    if (!passes(code)) return;

    char text[longest_message];
    const int length = os_if_trace_format(text, sizeof text, format, arguments);
    if ((code & 0xFF) != 0) store({text, static_cast<size_t>(length)});
    os_if_trace_flush_ring();
}

// A full ring drops the rest.
void store(std::string_view text) {
    for (auto room = ring.room(); !text.empty() && !room.empty(); room = ring.room()) {
        const size_t count = text.copy(reinterpret_cast<char*>(room.data()), room.size());
        ring.put(count);
        text.remove_prefix(count);
    }
}

void message::add(std::string_view text) {
    fits = fits && text.size() <= room - length;
    if (!fits) return;
    text.copy(out + length, text.size());
    length += text.size();
}

void message::fill(size_t count, char character) {
    fits = fits && count <= room - length;
    if (!fits) return;
    std::memset(out + length, character, count);
    length += count;
}

void add_argument(message& text, char conversion, size_t width, char pad, va_list& arguments) {
    switch (conversion) {
    case 'd':
    case 'D': {
        const int value = va_arg(arguments, int);
        if (value >= 0) return add_number(text, static_cast<uint32_t>(value), 10, width, pad);
        text.add("-"); // the fill comes after the sign
        return add_number(text, 0u - static_cast<uint32_t>(value), 10, width > 0 ? width - 1 : 0, pad);
    }
    case 'x':
    case 'X': return add_number(text, va_arg(arguments, unsigned), 16, width, pad);
    case 'p':
        return add_number(text, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(va_arg(arguments, void*))), 16, width,
                          pad);
    case 's':
    case 'S': {
        const char* const argument = va_arg(arguments, const char*);
        const std::string_view value = argument ? argument : "(null)";
        text.fill(width > value.size() ? width - value.size() : 0, pad);
        return text.add(value);
    }
    case '%': return text.add("%");
    }
}

void add_number(message& text, uint32_t value, int base, size_t width, char pad) {
    char digits[10];
    const char* const end = std::to_chars(digits, std::end(digits), value, base).ptr;
    const auto length = static_cast<size_t>(end - digits);
    text.fill(width > length ? width - length : 0, pad);
    text.add({digits, length});
}

}
