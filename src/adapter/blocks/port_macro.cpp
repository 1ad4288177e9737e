// The port macro: a file of 64-bit registers behind a command register and two data registers.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t arbiter = 0x250000, status = 0x250008, command = 0x25000C, data_in = 0x250010, data_out = 0x250014;
constexpr uint32_t granted = 0x20000, busy = 1;

// A value passes as two words: low, then high.
struct PortMacro {
    std::map<uint32_t, uint64_t> values;
    uint32_t selected = 0;
    bool high = false;

    void select(uint32_t word) {
        selected = word;
        high = false;
    }
    uint32_t read() {
        const uint64_t value = values[selected];
        high = !high;
        return static_cast<uint32_t>(high ? value : value >> 32);
    }
    void write(uint32_t word) {
        uint64_t& value = values[selected];
        high = !high;
        value = high ? word : static_cast<uint32_t>(value) | uint64_t{word} << 32;
    }
};

}

void add_port_macro(Chip& chip) {
    Bus& bus = chip.registers;
    PortMacro& macro = chip.own<PortMacro>();
    bus.claim(arbiter, 4, [&bus](uint32_t address) { return bus.stored(address) | granted; });
    bus.claim(status, 4, [&bus](uint32_t address) { return bus.stored(address) & ~busy; });
    bus.claim(command, 4, {}, [&](uint32_t address, uint32_t value) { macro.select(bus.stored(address) = value); });
    bus.claim(data_in, 4, {}, [&](uint32_t address, uint32_t value) { macro.write(bus.stored(address) = value); });
    bus.claim(data_out, 4, [&macro](uint32_t) { return macro.read(); });
}

}
