#include "chip/duart.h"
#include "formats/bytes.h"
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

constexpr int illegal = -2;                      // the monitor's '?'
constexpr char debug_break[] = "DEBUG BREAK!\n"; // marks the place in the source, behind the message
constexpr int attempts_at_echo = 10, attempts_at_answer = 5;

int send(uint32_t port, const char* command, size_t length, const char* writer) {
    const int status = os_if_uart_write(port, formats::bytes_in({command, length}));
    if (status == 0) return 0;

    say("%s returned a bad status: %d\n", writer, status);
    host::trace(trace_error, nullptr, debug_break);
    return 1;
}

uint32_t character_pause(uint32_t port) { return 40'000'000 / std::max(os_if_uart_get_baud(port), 1u); }

// -1: none came in as many attempts.
int next_character(uint32_t port, int attempts) {
    for (int attempt = 0; attempt < attempts; ++attempt) {
        uint8_t character = 0;
        size_t count = 0;
        if (os_if_uart_read(port, {&character, 1}, count) != 0) return -1;
        if (count == 1) return character;
        os_if_udelay(character_pause(port));
    }
    return -1;
}

int read_echo(uint32_t port, size_t length) {
    std::string echo;
    while (echo.size() < length) {
        const int character = next_character(port, attempts_at_echo);
        if (character < 0) {
            say("Failed to read echoed characters from UART: Expected outlen=%zu, outlen=%zu\n", length, echo.size());
            say("Echoed string is [%s]\n", echo.c_str());
            host::trace(trace_error, nullptr, debug_break);
            return 1;
        }
        echo += static_cast<char>(character);
    }
    msg_printf(no_colour, print_inform, "Echo is [%s]\n", echo.c_str());
    return 0;
}

int read_digits(uint32_t port, std::string& digits) {
    constexpr size_t most = 31;
    while (digits.size() < most) {
        const int character = next_character(port, attempts_at_answer);
        if (character < 0) {
            say("Failed to read one character from UART: status=%d, outlen=%d\n", 0, 0); // no error: silence
            return 1;
        }
        if (character == '?') return illegal;
        if (character == '>' && !digits.empty()) return 0;
        if (character == '>' || character == '\r' || character == '\n') continue;

        if (!std::isxdigit(character)) {
            say("Illegal character read '%c'[%d]\n", character, character);
            return 1;
        }
        digits += static_cast<char>(character);
    }
    say("Output is too long!\n");
    host::trace(trace_error, nullptr, debug_break);
    return 1;
}

int refuse(uint32_t address) {
    say("Illegal address: 0x%x\n", address);
    return 1;
}

}

int dg_os_duart_read_raw(uint32_t port, uint32_t address, uint32_t* value) {
    constexpr uint32_t stale = 30; // what an earlier exchange may have left

    msg_printf(no_colour, print_verbose, "Reading from 0x%x\n", address);
    os_if_uart_flush_rb(port, stale);

    char command[16];
    const size_t length = static_cast<size_t>(std::snprintf(command, sizeof command, "r%x\r\n", address));
    if (send(port, command, length, "dg_os_uart_write") != 0 || read_echo(port, length) != 0) return 1;

    std::string digits;
    const int result = read_digits(port, digits);
    if (result == illegal) return refuse(address);
    if (result != 0) return 1;

    const char* const end = digits.data() + digits.size();
    if (std::from_chars(digits.data(), end, *value, 16).ec == std::errc()) {
        msg_printf(no_colour, print_inform, "Register content is %x\n", *value);
        return 0;
    }
    say("Failed to parse a hex value for the string [%s]\n", digits.c_str());
    return 1;
}

int dg_os_duart_write_raw(uint32_t port, uint32_t address, uint32_t value) {
    msg_printf(no_colour, print_inform, "Writing 0x%x to 0x%x\n", value, address);

    char command[24];
    const size_t length = static_cast<size_t>(std::snprintf(command, sizeof command, "w%x %x\r\n", address, value));
    if (send(port, command, length, "os_if_uart_write") != 0) return 1;

    // A prompt before the echo is complete belongs to an earlier exchange.
    size_t count = 0;
    for (;;) {
        const int character = next_character(port, attempts_at_echo);
        if (character < 0) {
            say("Failed to read echoed characters from UART: status=%d, outlen=%zu\n", character, count);
            host::trace(trace_error, nullptr, debug_break);
            return 1;
        }
        if (character == '?') return refuse(address);
        if (character != '>') {
            ++count;
            continue;
        }
        if (count >= length) return 0;
        msg_printf(no_colour, print_inform, "echo is shorter (%zu) than expected (%zu)\n", count, length);
        count = 0;
    }
}
