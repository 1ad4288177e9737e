#include "adapter/chip.h"
#include "formats/text.h"
#include <algorithm>
#include <charconv>
#include <deque>

namespace adapter {

namespace {

const Fault disturbed{"uart=N", "the debug UART is disturbed at every Nth character, not only now and then"};
const Fault talkative{"log=MS", "the firmware writes a line to the debug UART every MS milliseconds"};

// The text monitor on the debug UART. Its commands are "rADDRESS" and "wADDRESS VALUE", with hexadecimal numbers. The
// monitor sends back each character that it receives, and then the result and a prompt. To test the tool, the monitor
// sometimes loses a character, pauses, or lets the firmware write a line between its own characters.
class Monitor : public platform::SerialPort {
public:
    explicit Monitor(Chip& board) : chip(board) {}

    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override;
    size_t read(std::span<uint8_t> bytes) override;

private:
    struct Sent {
        uint64_t arrives;
        char character;
    };
    bool is_disturbed();
    void receive(char character);
    void run();
    void say(std::string_view text);
    void send(std::string_view text);
    void write_log(uint64_t now);

    Chip& chip;
    std::string line;
    std::deque<Sent> output;
    uint64_t takes_more = 0, last_arrival = 0, last_log = 0;
    uint64_t undisturbed = 100'000; // which of the coming characters is disturbed next, counted from 1
};

constexpr uint64_t character_ns = 86'806;
constexpr std::string_view of_firmware = "\r\n 3012.4 bad frame on port 1\r\n";

// Receives bytes from the host, at most as many as the buffer holds. Returns how many bytes it has accepted. Until
// these have been transferred, further calls accept nothing.
size_t Monitor::write(std::span<const uint8_t> bytes) {
    constexpr size_t buffer = 16;
    if (chip.faults.next_access() != Access::works) return bytes.size(); // the adapter is gone, so the bytes are lost

    const uint64_t now = chip.clock.now();
    if (now < takes_more) return 0;
    const auto taken = bytes.first(std::min(bytes.size(), buffer));
    takes_more = now + taken.size() * character_ns;
    for (const uint8_t byte : taken) receive(static_cast<char>(byte));
    return taken.size();
}

size_t Monitor::read(std::span<uint8_t> bytes) {
    const uint64_t now = chip.clock.now();
    if (output.empty()) write_log(now);
    size_t count = 0;
    for (; count < bytes.size() && !output.empty() && output.front().arrives <= now; output.pop_front())
        bytes[count++] = static_cast<uint8_t>(output.front().character);
    return count;
}

bool Monitor::is_disturbed() {
    const uint32_t* const chosen = chip.faults.find(disturbed);
    if (chosen) undisturbed = std::min<uint64_t>(undisturbed, *chosen);
    if (undisturbed-- > 1) return false;
    undisturbed = chip.duration(20'000, 200'000);
    return true;
}

void Monitor::receive(char character) {
    if (is_disturbed()) return;

    say({&character, 1});
    if (character == '\n') {
        run();
        line.clear();
    } else if (character != '\r') {
        line.push_back(character);
    }
}

// Sends an output of the monitor to the host. There may be pauses between its characters, and lines that the firmware
// writes.
void Monitor::say(std::string_view text) {
    constexpr uint64_t longest_pause = 300'000'000;
    for (const char character : text) {
        if (is_disturbed()) {
            if (chip.duration(0, 1) == 0) send(of_firmware);
            last_arrival = std::max(last_arrival, chip.clock.now()) + chip.duration(0, longest_pause);
        }
        write_log(last_arrival);
        send({&character, 1});
    }
}

void Monitor::write_log(uint64_t now) {
    const uint32_t* const ms = chip.faults.find(talkative);
    if (!ms || now < last_log + *ms * uint64_t{1'000'000}) return;
    last_log = now;
    send(of_firmware);
}

void Monitor::send(std::string_view text) {
    for (const char character : text) {
        last_arrival = std::max(last_arrival, chip.clock.now()) + character_ns;
        output.push_back({last_arrival, character});
    }
}

void Monitor::run() {
    if (line.empty()) return say(">");

    const char* const end = line.data() + line.size();
    uint32_t address = 0, value = 0;
    auto at = std::from_chars(line.data() + 1, end, address, 16);
    const bool writes = line[0] == 'w';
    if (writes && at.ec == std::errc()) at = std::from_chars(std::min(at.ptr + 1, end), end, value, 16);
    const bool understood = (writes || line[0] == 'r') && at.ec == std::errc() && at.ptr == end;
    if (!understood || !chip.processor.is_claimed(address) || address % 4 != 0) return say("?");

    if (writes) {
        chip.processor.write(address, value);
        return say(">");
    }
    say(format("\r\n%x\r\n>", chip.processor.read(address)));
}

}

std::unique_ptr<platform::SerialPort> debug_uart(Chip& chip) { return std::make_unique<Monitor>(chip); }

}
