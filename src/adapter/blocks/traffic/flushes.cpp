// The status registers that a start or a flush of the data path waits for. While the receive engine runs, no frame is
// under way, so all is done at once.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t flush_request = 0x2058;

// A register reads as what was written to it in the bits KEEP, and ones in SET, and in FLUSHED while a flush
// of the chip's target interface is asked for.
struct Rule {
    uint32_t address, count, keep, set, flushed;
};

// clang-format off
constexpr Rule rules[] = {
    // address  count keep         set        flushed
    {0x0080010, 1,    ~6u,         2,         4}, // transmit buffer descriptors: ready
    {0x0100048, 1,    ~2u,         2,         0}, // transmit flush: done
    {0x011D000, 1024, 0,           0,         0}, // transmit queues: empty
    {0x018001C, 1,    ~(1u << 30), 0,         0}, // flush of a transmit ring's completions: it clears itself
    {0x01C0010, 1,    0,           1,         0}, // packet flush of port 0: done
    {0x01D0010, 1,    0,           1,         0}, // port 1
    {0x01E0010, 1,    0,           1,         0}, // port 2
    {0x01F0010, 1,    0,           1,         0}, // port 3
    {0x0216B84, 1,    0,           0,         0}, // receive flush: done, the command clears itself
    {0x0260030, 1,    ~2u,         0,         2}, // target flush: done
    {0x030D000, 1,    ~2u,         0,         2}, // the same for completions
    {0x030D080, 128,  0,           ~0u,       0}, // completion rings: flushed, a bit each
    {0x0400010, 1,    ~6u,         2,         4}, // receive buffer descriptors: ready
    {0x1400000, 1,    0,           0xAAA,     0}, // receive tables: initialised
    {0x1480004, 1,    0,           1,         0}, // receive decoder: its flush is done
    {0x14C0038, 1,    ~1u,         0,         0}, // flush of a receive ring's completions: the same
    {0x14D5000, 1024, 0,           0,         0}, // receive queues: empty
    {0x1500000, 1,    0,           0x2AA0000, 0}, // aggregation tables: initialised
};
// clang-format on

}

void add_flushes(Chip& chip) {
    Bus& bus = chip.registers;
    for (const Rule& r : rules) {
        bus.claim(r.address, r.count * 4, [&bus, &r](uint32_t address) {
            return (bus.stored(address) & r.keep) | r.set | (bus.stored(flush_request) & 1 ? r.flushed : 0);
        });
    }
}

}
