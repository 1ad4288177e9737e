// The serial controller, on whose two-wire bus the module's EEPROM hangs.
#include "adapter/chip.h"
#include "adapter/parts/module.h"
#include "formats/bytes.h"
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t control = 0x85900, target = 0x85904, data = 0x85920;
constexpr uint32_t outcome = 0x30000, done = 0x10000, no_answer = 0x20000;

class SerialController {
public:
    explicit SerialController(Chip& board) : chip(board) {}

    // Answers what the register then holds: a transfer is over at once.
    uint32_t run(uint32_t command) {
        constexpr uint32_t send_address = 0xA, read = 0x9;
        command &= ~outcome;
        switch (command >> 28) {
        case send_address: return command | (address() ? done : no_answer);
        case read: return command | (receive(command >> 8 & 0xFF, command & 0xFF) ? done : no_answer);
        default: return command;
        }
    }

    uint32_t received(uint32_t place) const { return formats::get<uint32_t>(buffer, place); }

private:
    bool address() {
        offset = chip.registers.stored(target) & 0xFFFF;
        return chip.own<Module>().read(device(), offset, {});
    }

    bool receive(uint32_t place, uint32_t count) {
        if (place + count > buffer.size()) return false;
        return chip.own<Module>().read(device(), std::exchange(offset, offset + count), {buffer.data() + place, count});
    }

    uint32_t device() { return chip.registers.stored(target) >> 16; }

    Chip& chip;
    uint32_t offset = 0; // where the module goes on
    std::array<uint8_t, 16> buffer{};
};

}

void add_serial(Chip& chip) {
    Bus& bus = chip.registers;
    SerialController& serial = chip.own<SerialController>();
    bus.claim(control, 4, {}, [&](uint32_t address, uint32_t value) { bus.stored(address) = serial.run(value); });
    bus.claim(data, 16, [&serial](uint32_t address) { return serial.received(address - data); });
}

}
