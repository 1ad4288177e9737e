// What a host that programs the ring engines itself needs to be told, beside the rules of their registers.
#include "adapter/chip.h"
#include <set>

namespace adapter {

namespace {

constexpr uint32_t page = 0x1000, ids_of_page = 1024;

struct Row {
    uint32_t first, ids;
};

// The Tavik has more rings than a page has registers: those of a high id lie on the pages behind.
constexpr Row ring_status[] = {{0x8E000, 1040}, {0x40E000, 2048}, {0x318000, 3120}};
constexpr Row queue_status[] = {{0x11D000, 1040}, {0x14D5000, 2080}};

struct HighIds {
    std::set<uint32_t> in_use; // the addresses of their status
};

// A ring's control lies a page before its status. Once it is written, the status answers in place of what lies there.
void add_high_status(Chip& chip, Row status) {
    constexpr uint32_t ready = 4;

    Bus& bus = chip.registers;
    auto& in_use = chip.own<HighIds>().in_use;
    bus.claim(
        status.first, 4 * status.ids,
        [&bus, &in_use](uint32_t address) { return in_use.contains(address) ? ready : bus.stored(address); },
        [&bus, &in_use, status](uint32_t address, uint32_t value) {
            in_use.insert(address + page);
            if (address >= status.first + page) bus.stored(address) = value;
        });
}

// A 1 clears the mark of a queue that a pause has blocked.
void add_blocked_queues(Bus& bus) {
    constexpr uint32_t blocked = 0x1480E00, queues = 20;
    bus.claim(blocked, 4 * queues, {},
              [&bus](uint32_t address, uint32_t value) { bus.stored(address) = value == 1 ? 0 : value; });
}

}

void add_ring_engines(Chip& chip) {
    add_blocked_queues(chip.registers);
    if (chip.model.chip != chip_cfg::tavik) return;

    for (const Row status : ring_status) add_high_status(chip, status);
    for (const auto [first, ids] : queue_status)
        chip.registers.claim(first + page, 4 * (ids - ids_of_page), [](uint32_t) { return 0u; }); // empty
}

}
