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

constexpr char debug_break[] = "DEBUG BREAK!\n"; // printed to the trace after an error message
constexpr int attempts = 5;

// Why an exchange with the monitor failed, or an empty string. The same exchange can succeed the next time: the
// firmware may have written a line of its own between the monitor's characters, or the monitor may have missed one of
// our characters.
using complaint = std::string;

// Reads the characters that the monitor sends after a command, until the time for the exchange is over. Lines that the
// firmware prints can be among them.
class listener {
public:
    explicit listener(uint32_t uart) : port(uart) {}

    // Returns the next character, without carriage returns, or -1 if none arrives in time.
    int next_character() const {
        constexpr uint64_t patience_ms = 1000;
        // With shorter pauses, all attempts at a command would begin at the same distance from each other. Then a line
        // that the firmware prints every 10 ms could disturb all of them.
        constexpr uint32_t longest_pause = 10'000;
        uint32_t pause = 40'000'000 / std::max(os_if_uart_get_baud(port), 1u);
        for (; os_if_get_elapsed_ms(start) < patience_ms; pause = std::min(2 * pause, longest_pause)) {
            uint8_t character = 0;
            size_t count = 0;
            if (os_if_uart_read(port, {&character, 1}, count) != 0) return -1;
            if (character == '\r') continue;
            if (count == 1) return character;
            wait(pause);
        }
        return -1;
    }

private:
    // The serial port of a real computer keeps only 16 characters, which arrive in 1.4 ms. So this function moves them
    // to the buffer once per millisecond.
    void wait(uint32_t us) const {
        constexpr uint32_t step = 1000;
        for (; us > step; us -= step) {
            os_if_udelay(step);
            os_if_uart_kbhit(port);
        }
        os_if_udelay(us);
    }

    const uint32_t port;
    const uint64_t start = os_if_read_cycles();
};

complaint send(uint32_t port, const std::string& command, const char* writer) {
    const int status = os_if_uart_write(port, formats::bytes_in(command + "\r\n"));
    return status == 0 ? "" : format("%s returned a bad status: %d\n", writer, status);
}

// Waits until the monitor has repeated COMMAND, which is its echo.
complaint find_echo(const listener& line, const std::string& command) {
    const std::string expected = command + '\n';
    std::string echo;
    while (echo != expected) {
        const int character = line.next_character();
        if (character < 0)
            return format("Failed to read echoed characters from UART: Expected outlen=%zu, outlen=%zu\n"
                          "Echoed string is [%s]\n",
                          expected.size(), echo.size(), formats::printable(echo).c_str());
        if (echo.size() == expected.size()) echo.erase(0, 1);
        echo += static_cast<char>(character);
    }
    msg_printf(no_colour, print_inform, "Echo is [%s]\n", echo.c_str());
    return {};
}

// Reads the monitor's answer to a read command: a number on a line of its own, and then the prompt ">".
complaint read_digits(const listener& line, uint32_t address, std::string& digits) {
    constexpr size_t most = 31;
    bool line_ended = false;
    while (digits.size() < most) {
        const int character = line.next_character();
        // The status is 0, because the port has no error: nothing has arrived in time.
        if (character < 0) return "Failed to read one character from UART: status=0, outlen=0\n";
        if (character == '?') return format("Illegal address: 0x%x\n", address);
        if (character == '>' && !digits.empty()) return {};
        if (character == '>' || character == '\n') {
            line_ended = !digits.empty();
            continue;
        }
        if (line_ended || !std::isxdigit(character))
            return format("Illegal character read '%s'[%d]\n",
                          formats::printable(std::string(1, static_cast<char>(character))).c_str(), character);
        digits += static_cast<char>(character);
    }
    return "Output is too long!\n";
}

complaint read_register(uint32_t port, uint32_t address, uint32_t& value) {
    const std::string command = format("r%x", address);
    if (const complaint why = send(port, command, "dg_os_uart_write"); !why.empty()) return why;

    const listener line(port);
    std::string digits;
    complaint why = find_echo(line, command);
    if (why.empty()) why = read_digits(line, address, digits);
    if (!why.empty()) return why;

    const char* const end = digits.data() + digits.size();
    if (std::from_chars(digits.data(), end, value, 16).ec == std::errc()) return {};
    return format("Failed to parse a hex value for the string [%s]\n", digits.c_str());
}

// Writes a register. The write is done when the prompt follows the echo of the command. Lines of the firmware may
// interrupt the echo. They are skipped, because many writes mustn't be repeated without need. But if a digit is missing
// in the echo, the monitor has written something else, and the command is repeated.
complaint write_register(uint32_t port, uint32_t address, uint32_t value) {
    const std::string command = format("w%x %x", address, value);
    if (const complaint why = send(port, command, "os_if_uart_write"); !why.empty()) return why;

    const listener line(port);
    const std::string expected = command + '\n';
    std::string log;
    bool in_log = false;
    for (size_t echoed = 0;;) {
        const int character = line.next_character();
        if (character < 0)
            return format("Failed to read echoed characters from UART: status=%d, outlen=%zu\n", character, echoed);
        if (echoed == expected.size()) {
            if (character == '?') return format("Illegal address: 0x%x\n", address);
            if (character == '>') return {};
        } else if (in_log) {
            log += static_cast<char>(character);
            in_log = character != '\n';
            if (log.ends_with(expected)) echoed = expected.size(); // what stood before only looked like the echo
        } else if (character == expected[echoed]) {
            ++echoed;
        } else if (character == '\n' && echoed > 0) {
            in_log = true;
            log.clear();
        } else if (character != '>') {
            echoed = character == expected[0];
        }
    }
}

template <class Exchange> int repeat(uint32_t port, Exchange exchange) {
    for (int attempt = 1;; ++attempt) {
        if (os_if_uart_kbhit(port) == 1) os_if_uart_flush_rb(port, UINT32_MAX); // what earlier exchanges have left
        const complaint why = exchange();
        if (why.empty()) return 0;
        if (attempt == attempts) {
            say("%s", why.c_str());
            host::trace(trace_error, nullptr, debug_break);
            return 1;
        }
        msg_printf(no_colour, print_inform, "%s", why.c_str());
    }
}

}

int dg_os_duart_read_raw(uint32_t port, uint32_t address, uint32_t* value) {
    msg_printf(no_colour, print_verbose, "Reading from 0x%x\n", address);
    const int status = repeat(port, [&] { return read_register(port, address, *value); });
    if (status == 0) msg_printf(no_colour, print_inform, "Register content is %x\n", *value);
    return status;
}

int dg_os_duart_write_raw(uint32_t port, uint32_t address, uint32_t value) {
    msg_printf(no_colour, print_inform, "Writing 0x%x to 0x%x\n", value, address);
    return repeat(port, [&] { return write_register(port, address, value); });
}
