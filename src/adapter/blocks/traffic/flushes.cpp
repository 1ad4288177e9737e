// The status registers that a driver reads when it starts or flushes the data path. The simulated chip has nothing to
// flush, so these registers always report that the work is done.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t flush_request = 0x2058;

// Says what a register returns when it is read. The bits in KEEP are returned as they were written. The bits in SET are
// always 1. The bits in FLUSHED are 1 while the driver asks for a flush of the chip's target interface.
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
    {0x01D0010, 1,    0,           1,         0}, // packet flush of port 1: done
    {0x01E0010, 1,    0,           1,         0}, // packet flush of port 2: done
    {0x01F0010, 1,    0,           1,         0}, // packet flush of port 3: done
    {0x0216B84, 1,    0,           0,         0}, // receive flush: done, the command clears itself
    {0x0260030, 1,    ~2u,         0,         2}, // target flush: done
    {0x030D000, 1,    ~2u,         0,         2}, // target flush of the completions: done
    {0x030D080, 128,  0,           ~0u,       0}, // completion rings: flushed, with a bit for each
    {0x0400010, 1,    ~6u,         2,         4}, // receive buffer descriptors: ready
    {0x1400000, 1,    0,           0xAAA,     0}, // receive tables: initialised
    {0x1480004, 1,    0,           1,         0}, // receive decoder: its flush is done
    {0x14C0038, 1,    ~1u,         0,         0}, // flush of a receive ring's completions: it clears itself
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
