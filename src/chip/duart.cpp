#include "chip/duart.h"
#include "formats/bytes.h"
#include "formats/text.h"
#include "host/time.h"
#include "host/trace.h"
#include "host/uart.h"
#include "shell/print.h"
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <string>

namespace {

constexpr char debug_break[] = "DEBUG BREAK!\n"; // marks the place in the source, behind the message
constexpr int attempts = 3;
constexpr uint32_t patience_us = 500'000; // for each character, and until the line counts as quiet

// Why an exchange failed. The firmware writes its own lines between the monitor's characters, and the monitor may miss
// one of ours, so the same exchange can succeed the next time.
using complaint = std::string;

uint32_t character_pause(uint32_t port) { return 40'000'000 / std::max(os_if_uart_get_baud(port), 1u); }

// -1: none came in time.
int next_character(uint32_t port) {
    constexpr uint32_t longest_pause = 10'000;
    uint32_t pause = character_pause(port);
    for (uint32_t waited = 0; waited < patience_us; waited += pause, pause = std::min(2 * pause, longest_pause)) {
        uint8_t character = 0;
        size_t count = 0;
        if (os_if_uart_read(port, {&character, 1}, count) != 0) return -1;
        if (count == 1) return character;
        os_if_udelay(pause);
    }
    return -1;
}

// What is late must not pass for the answer to something else. A firmware that never stops talking isn't waited for.
void await_quiet(uint32_t port) {
    constexpr int most = 10'000;
    for (int characters = 0; characters < most && next_character(port) >= 0; ++characters) {}
}

complaint send(uint32_t port, std::string_view command, const char* writer) {
    const int status = os_if_uart_write(port, formats::bytes_in(command));
    return status == 0 ? "" : format("%s returned a bad status: %d\n", writer, status);
}

complaint read_echo(uint32_t port, std::string_view command) {
    std::string echo;
    while (echo.size() < command.size()) {
        const int character = next_character(port);
        if (character < 0) break;
        echo += static_cast<char>(character);
    }
    msg_printf(no_colour, print_inform, "Echo is [%s]\n", echo.c_str());
    if (echo == command) return {};
    return format("Failed to read echoed characters from UART: Expected outlen=%zu, outlen=%zu\n"
                  "Echoed string is [%s]\n",
                  command.size(), echo.size(), echo.c_str());
}

// One number on a line of its own, and the prompt.
complaint read_digits(uint32_t port, uint32_t address, std::string& digits) {
    constexpr size_t most = 31;
    bool line_ended = false;
    while (digits.size() < most) {
        const int character = next_character(port);
        if (character < 0) return "Failed to read one character from UART: status=0, outlen=0\n"; // no error: silence
        if (character == '?') return format("Illegal address: 0x%x\n", address);
        if (character == '>' && !digits.empty()) return {};
        if (character == '>' || character == '\r' || character == '\n') {
            line_ended = !digits.empty();
            continue;
        }
        if (line_ended || !std::isxdigit(character))
            return format("Illegal character read '%c'[%d]\n", character, character);
        digits += static_cast<char>(character);
    }
    return "Output is too long!\n";
}

complaint read_register(uint32_t port, uint32_t address, uint32_t& value) {
    const std::string command = format("r%x\r\n", address);
    std::string digits;
    complaint why = send(port, command, "dg_os_uart_write");
    if (why.empty()) why = read_echo(port, command);
    if (why.empty()) why = read_digits(port, address, digits);
    if (!why.empty()) return why;

    const char* const end = digits.data() + digits.size();
    if (std::from_chars(digits.data(), end, value, 16).ec == std::errc()) return {};
    return format("Failed to parse a hex value for the string [%s]\n", digits.c_str());
}

// Done once the prompt follows each character of the echo, whatever the firmware has written between them: many writes
// mustn't be repeated without need.
complaint write_register(uint32_t port, uint32_t address, uint32_t value) {
    const std::string command = format("w%x %x\r\n", address, value);
    if (const complaint why = send(port, command, "os_if_uart_write"); !why.empty()) return why;

    for (size_t echoed = 0;;) {
        const int character = next_character(port);
        if (character < 0)
            return format("Failed to read echoed characters from UART: status=%d, outlen=%zu\n", character, echoed);
        if (echoed < command.size()) {
            echoed += character == command[echoed];
        } else if (character == '?') {
            return format("Illegal address: 0x%x\n", address);
        } else if (character == '>') {
            return {};
        }
    }
}

template <class Exchange> int repeat(uint32_t port, Exchange exchange) {
    for (int attempt = 1;; ++attempt) {
        const complaint why = exchange();
        if (why.empty()) return 0;
        if (attempt == attempts) {
            say("%s", why.c_str());
            host::trace(trace_error, nullptr, debug_break);
            return 1;
        }
        msg_printf(no_colour, print_inform, "%s", why.c_str());
        await_quiet(port);
    }
}

}

int dg_os_duart_read_raw(uint32_t port, uint32_t address, uint32_t* value) {
    constexpr uint32_t stale = 30; // what an earlier exchange may have left

    msg_printf(no_colour, print_verbose, "Reading from 0x%x\n", address);
    os_if_uart_flush_rb(port, stale);
    const int status = repeat(port, [&] { return read_register(port, address, *value); });
    if (status == 0) msg_printf(no_colour, print_inform, "Register content is %x\n", *value);
    return status;
}

int dg_os_duart_write_raw(uint32_t port, uint32_t address, uint32_t value) {
    msg_printf(no_colour, print_inform, "Writing 0x%x to 0x%x\n", value, address);
    return repeat(port, [&] { return write_register(port, address, value); });
}
