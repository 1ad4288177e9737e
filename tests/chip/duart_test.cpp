/*
 * Exercises raw register reads and writes over the debug UART against a simulated serial monitor
 * installed as port 1. The tool's write() queues an echo and an answer, which the tool then
 * collects with read(). One monitor replies at once with a fixed text; the other delivers
 * characters one by one on the bench's clock and drops what finds no room. The expectations settle
 * which texts count as an answer and when a command is sent again.
 */
#include "bench.h"
#include "chip/duart.h"
#include "host/uart.h"
#include <gtest/gtest.h>

namespace {

// A monitor that gives the same answer to every command. Before the answer it repeats the command, if "echoes" is true.
struct Monitor : platform::SerialPort {
    std::string answer, waiting;
    bool echoes = true;
    int commands = 0;

    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override {
        ++commands;
        if (echoes) waiting.append(bytes.begin(), bytes.end());
        waiting += answer;
        return bytes.size();
    }
    size_t read(std::span<uint8_t> bytes) override {
        const size_t count = std::min(bytes.size(), waiting.size());
        std::copy_n(waiting.begin(), count, bytes.begin());
        waiting.erase(0, count);
        return count;
    }
};

// The serial port of a real computer, which keeps only 16 characters. The monitor responds late, in the middle of a
// long pause of the tool.
struct RealPort : Monitor {
    adapter::Clock& clock;

    explicit RealPort(adapter::Clock& of_bench) : clock(of_bench) {}
    size_t write(std::span<const uint8_t> bytes) override {
        // Ten bits per character at 115200 baud take 86.806 microseconds. The delays add up, so
        // the first character comes after about 45.087 ms and the others follow in order.
        constexpr uint64_t delay_ns = 45'000'000, character_ns = 86'806;
        uint64_t arrival = delay_ns;
        for (const char character : std::string(bytes.begin(), bytes.end()) + answer) {
            clock.later(arrival += character_ns, [this, character] {
                // Room is checked when the character arrives, so a tool that reads in time loses
                // nothing.
                if (waiting.size() < 16) waiting += character;
            });
        }
        return bytes.size();
    }
};

}

TEST(DebugUart, ReadsWhatTheMonitorMeans) {
    // Failed reads must leave the value at 0, even if some digits were found. Thirty-two zeros are
    // refused although their value is 0.
    struct {
        const char* answer;
        int status;
        uint32_t value;
    } const cases[] = {
        {"\r\n1a2b\r\n>", 0, 0x1A2B},
        {">\r\n5>", 0, 5},
        {"?", 1, 0},
        {"\r\n12", 1, 0},
        {"\r\nxyz>", 1, 0},
        {"\r\n12x4>", 1, 0},
        {"123456789>", 1, 0},
        {"00000000000000000000000000000000>", 1, 0},
    };
    Bench bench("none");
    bench.host.serial.resize(2);
    auto* const monitor = new Monitor;
    // The bench now owns the monitor. The raw pointer serves to change the answer between calls.
    bench.host.serial[1].reset(monitor);
    ASSERT_EQ(os_if_uart_open(1), 0);
    for (const auto& c : cases) {
        monitor->waiting.clear();
        monitor->answer = c.answer;
        uint32_t value = 0;
        EXPECT_EQ(dg_os_duart_read_raw(1, 0xB1000000, &value), c.status) << c.answer;
        EXPECT_EQ(value, c.value) << c.answer;
    }

    monitor->waiting = ">"; // what an earlier command has left
    monitor->answer = "\r\n>";
    EXPECT_EQ(dg_os_duart_write_raw(1, 0xB1000000, 1), 0);
    monitor->answer = "?";
    EXPECT_EQ(dg_os_duart_write_raw(1, 0, 1), 1);
    monitor->answer = ""; // the monitor hangs
    EXPECT_EQ(dg_os_duart_write_raw(1, 0, 1), 1);

    struct {
        const char* heard;
        int commands;
    } const echoes[] = {
        {"wb1000000 12\r\n>", 1},
        {"wb1000000 12\n>", 1},
        {"wb100>0000 12\r\n>", 1},
        {"wb100\r\n 2 bad frames\r\n0000 12\r\n>", 1},
        {"w\r\n 2 bad frames\r\nb1000000 12\r\n>", 1},
        {"a new flow\r\nwb1000000 12\r\n>", 1},
        {"wb1000000 1\r\n 2 bad frames\r\n>", 5}, // the monitor has written 1; the 2 is part of a line of the firmware
    };
    // From here on the texts contain the echo themselves, some with firmware output mixed in. One
    // send is enough if the whole command can still be pieced together; otherwise the tool sends
    // it five times.
    monitor->echoes = false;
    for (const auto& echo : echoes) {
        monitor->answer = echo.heard;
        monitor->commands = 0;
        dg_os_duart_write_raw(1, 0xB1000000, 0x12);
        EXPECT_EQ(monitor->commands, echo.commands) << echo.heard;
    }
    os_if_uart_close(1);
}

TEST(DebugUart, LosesNoCharacterOfARealPort) {
    Bench bench("none");
    bench.host.serial.resize(2);
    auto* const port = new RealPort(bench.clock);
    // These are 13 characters, so an echo of more than three overfills the 16 places unless the
    // tool reads while they arrive.
    port->answer = "\r\n12345678\r\n>";
    bench.host.serial[1].reset(port);
    ASSERT_EQ(os_if_uart_open(1), 0);
    uint32_t value = 0;
    EXPECT_EQ(dg_os_duart_read_raw(1, 0xB1000000, &value), 0);
    EXPECT_EQ(value, 0x12345678u);
    os_if_uart_close(1);
}
