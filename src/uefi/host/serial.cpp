#include "uefi/host/serial.h"
#include "uefi/calls.h"

namespace platform {

namespace {

using uefi::ask, uefi::call;

class FirmwarePort : public SerialPort {
public:
    explicit FirmwarePort(long place) : number(place) {}

    uint32_t baud() const override { return static_cast<uint32_t>(ask(call::port_speed, number)); }
    size_t write(std::span<const uint8_t> bytes) override { return transfer(call::write_port, bytes); }
    size_t read(std::span<uint8_t> bytes) override { return transfer(call::read_port, bytes); }

private:
    size_t transfer(call direction, std::span<const uint8_t> bytes) const {
        const long count = ask(direction, number, bytes.data(), bytes.size());
        return count > 0 ? static_cast<size_t>(count) : 0;
    }

    const long number;
};

}

std::vector<std::unique_ptr<SerialPort>> find_ports() {
    std::vector<std::unique_ptr<SerialPort>> ports;
    for (long number = 0; number < ask(call::count_ports); ++number)
        ports.push_back(std::make_unique<FirmwarePort>(number));
    return ports;
}

}
