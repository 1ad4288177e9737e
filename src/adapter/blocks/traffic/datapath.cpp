// Tables of the data path that the host accesses through a select register.
#include "adapter/chip.h"
#include "adapter/parts/table.h"
#include <list>

namespace adapter {

namespace {

// clang-format off
constexpr Table::Layout selected[] = {
    {0x1B0010,  0x1B0014,  1, 256}, // debug multiplexer of the transmit multi-port
    {0x2200C0,  0x2200C4,  1, 256}, // debug multiplexer of the receive multi-port
    {0x250018,  0x25001C,  1, 256}, // debug multiplexer of the port arbiter
    {0x1000144, 0x1000148, 1, 256}, // debug multiplexers of the two profilers
    {0x2000144, 0x2000148, 1, 256},
    {0x21E000,  0x21E010,  4, 128}, // management filters of the receive parser: layer 2
    {0x21E030,  0x21E040,  8, 128}, // management filters of the receive parser: layers 3 and 4
    {0x244F000, 0x244F010, 4, 128}, // management filters of the transmit engine
    {0x244F030, 0x244F040, 8, 128},
};
// clang-format on

constexpr uint32_t vnic_window = 0x1448000, first_vnic = 0x140001C, vnics = 512, vnic_size = 32;

struct Tables {
    std::list<Table> plain;
    std::map<std::array<uint32_t, 3>, uint32_t> of_arbiter; // by data register, entry and field
};

// The transmit arbiter shows its tables through seven windows. Each window has four registers: the number of an entry,
// the number of a field in that entry, and the two halves of the field.
void add_arbiter_windows(Bus& bus, Tables& tables) {
    constexpr uint32_t first = 0x10B400, last = 0x10B460, window_size = 16;
    for (uint32_t window = first; window <= last; window += window_size) {
        bus.redirect(window + 8, 8, [&bus, &tables, window](uint32_t address) -> uint32_t& {
            return tables.of_arbiter[{address, bus.stored(window), bus.stored(window + 4)}];
        });
    }
}

void add_vnic_window(Bus& bus) {
    const auto word = [&bus](uint32_t address) -> uint32_t& {
        return bus.stored(address + bus.stored(first_vnic) % vnics * vnic_size);
    };
    bus.redirect(vnic_window, vnics * vnic_size, word);
}

}

void add_datapath(Chip& chip) {
    Bus& bus = chip.registers;
    auto& tables = chip.own<Tables>();
    for (const Table::Layout& it : selected) tables.plain.emplace_back(bus, it);
    add_arbiter_windows(bus, tables);
    add_vnic_window(bus);
}

}
