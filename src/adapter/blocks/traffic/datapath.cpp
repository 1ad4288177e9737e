// What the data path keeps behind selectors, and its limits and filters as an idle chip has them.
#include "adapter/chip.h"
#include "adapter/parts/table.h"
#include <list>

namespace adapter {

namespace {

// clang-format off
constexpr Table::Layout selected[] = {
    {0x1B0010,  0x1B0014,  1, 256}, // debug multiplexers: the transmit multi-port's
    {0x2200C0,  0x2200C4,  1, 256}, // the receive multi-port's
    {0x250018,  0x25001C,  1, 256}, // the port arbiter's
    {0x1000144, 0x1000148, 1, 256}, // the two profilers'
    {0x2000144, 0x2000148, 1, 256},
    {0x21E000,  0x21E010,  4, 128}, // management filters of the receive port: layer 2
    {0x21E030,  0x21E040,  8, 128}, // layers 3 and 4
    {0x244F000, 0x244F010, 4, 128}, // and those of the transmit engine
    {0x244F030, 0x244F040, 8, 128},
};
// clang-format on

struct preset {
    uint32_t address, count, value, step = 4;
};
constexpr uint32_t largest_frame = 9600, no_port = 3, no_limit = 1;
constexpr uint32_t vnic_window = 0x1448000, first_vnic = 0x140001C, vnics = 512, vnic_size = 32;

constexpr preset presets[] = {
    {0x100040, 1, largest_frame},                   // transmit arbiter
    {0x1B0140, 3, largest_frame},                   // ports
    {0x530012C, 1, largest_frame},                  // raw Ethernet queues
    {0x2451000, 340, largest_frame},                // transmit rings
    {0x2454000, 256, largest_frame},                // RoCE rings
    {vnic_window + 16, vnics, no_limit, vnic_size}, // what VNICs receive
    {0x215568, 64, no_port},                        // wake-up filters
    {0x21572C, 16, no_port},                        // those for EAPOL
    {0x1B0004, 1, 1},                               // transmit multi-port: no message waits
    {0x1B01A0, 3, 3},                               // and the processors' queues are idle
};

struct Tables {
    std::list<Table> plain;
    std::map<std::array<uint32_t, 3>, uint32_t> of_arbiter; // by data register, entry and field
};

// Each of its seven windows is an entry's number, a field's number, and the two halves of that field.
void add_arbiter_windows(Bus& bus, Tables& tables) {
    for (uint32_t window = 0x10B400; window <= 0x10B460; window += 16) {
        const auto place = [&bus, window](uint32_t address) {
            return std::array{address, bus.stored(window), bus.stored(window + 4)};
        };
        const auto read = [&tables, place](uint32_t address) {
            const auto found = tables.of_arbiter.find(place(address));
            return found == tables.of_arbiter.end() ? 0 : found->second;
        };
        bus.claim(window + 8, 8, read,
                  [&tables, place](uint32_t address, uint32_t value) { tables.of_arbiter[place(address)] = value; });
    }
}

void add_vnic_window(Bus& bus) {
    const auto word = [&bus](uint32_t address) -> uint32_t& {
        return bus.stored(address + bus.stored(first_vnic) % vnics * vnic_size);
    };
    bus.claim(vnic_window, vnics * vnic_size, word,
              [word](uint32_t address, uint32_t value) { word(address) = value; });
}

}

void add_datapath(Chip& chip) {
    Bus& bus = chip.registers;
    auto& tables = chip.own<Tables>();
    for (const preset& it : presets)
        for (uint32_t i = 0; i < it.count; ++i) bus.stored(it.address + i * it.step) = it.value;
    for (const Table::Layout& it : selected) tables.plain.emplace_back(bus, it);
    add_arbiter_windows(bus, tables);
    add_vnic_window(bus);
}

}
