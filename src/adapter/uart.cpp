#include "adapter/chip.h"
#include "formats/text.h"
#include <algorithm>
#include <charconv>
#include <deque>

namespace adapter {

namespace {

// A text monitor: "rADDRESS" and "wADDRESS VALUE" in hexadecimal, an echo of each character, and a prompt.
class Monitor : public platform::SerialPort {
public:
    explicit Monitor(Chip& board) : chip(board) {}

    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override;
    size_t read(std::span<uint8_t> bytes) override;

private:
    void run();
    void say(std::string_view text) { output.insert(output.end(), text.begin(), text.end()); }

    Chip& chip;
    std::string line;
    std::deque<char> output;
};

size_t Monitor::write(std::span<const uint8_t> bytes) {
    if (chip.faults.next_access() != Access::works) return bytes.size(); // nobody listens

    for (const uint8_t byte : bytes) {
        output.push_back(static_cast<char>(byte));
        if (byte == '\n') {
            run();
            line.clear();
        } else if (byte != '\r') {
            line.push_back(static_cast<char>(byte));
        }
    }
    return bytes.size();
}

size_t Monitor::read(std::span<uint8_t> bytes) {
    const size_t count = std::min(bytes.size(), output.size());
    std::copy_n(output.begin(), count, bytes.begin());
    output.erase(output.begin(), output.begin() + static_cast<ptrdiff_t>(count));
    return count;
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
