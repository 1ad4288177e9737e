// What has no block of its own: registers that the tool waits for, and requests that change nothing.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t flush_request = 0x2058;

// A register reads as what was written to it in the bits KEEP, and ones in SET, and in FLUSHED while a flush
// of the chip's target interface is asked for.
struct rule {
    uint32_t address, count, keep, set, flushed;
};

constexpr rule rules[] = {
    {0x80010, 1, ~6u, 2, 4},          // transmit buffer descriptors: ready
    {0x100048, 1, ~2u, 2, 0},         // transmit flush: done
    {0x11D000, 1024, 0, 0, 0},        // transmit queues: empty
    {0x18001C, 1, ~(1u << 30), 0, 0}, // flush of a transmit ring's completions: the request clears itself
    {0x1C0010, 1, 0, 1, 0},           // packet flush of port 0: done
    {0x1D0010, 1, 0, 1, 0},           // port 1
    {0x1E0010, 1, 0, 1, 0},           // port 2
    {0x1F0010, 1, 0, 1, 0},           // port 3
    {0x216B84, 1, 0, 0, 0},           // receive flush: done, the command clears itself
    {0x260030, 1, ~2u, 0, 2},         // target flush: done
    {0x30D000, 1, ~2u, 0, 2},         // the same for completions
    {0x30D080, 128, 0, ~0u, 0},       // completion rings: flushed, a bit each
    {0x400010, 1, ~6u, 2, 4},         // receive buffer descriptors: ready
    {0x1400000, 1, 0, 0xAAA, 0},      // receive tables: initialised
    {0x1480000, 1, ~2u, 0, 0},        // receive decoder: its flush clears itself
    {0x1480004, 1, 0, 1, 0},          // and is done
    {0x14C0038, 1, ~1u, 0, 0},        // flush of a receive ring's completions: the same
    {0x14D5000, 1024, 0, 0, 0},       // receive queues: empty
    {0x1500000, 1, 0, 0x2AA0000, 0},  // aggregation tables: initialised
    {0x1500010, 1, 0, 0, 0},          // aggregation: flushed
    {0x4010124, 1, 0, 1, 0},          // the PLL of the port macro: locked
};

constexpr hwrm_type accepted[] = {HWRM_FW_RESET, HWRM_MFG_FRU_WRITE_CONTROL};

}

void add_flushes(Chip& chip) {
    Bus& bus = chip.registers;
    for (const rule& r : rules) {
        bus.claim(r.address, r.count * 4, [&bus, &r](uint32_t address) {
            return (bus.stored(address) & r.keep) | r.set | (bus.stored(flush_request) & 1 ? r.flushed : 0);
        });
    }
    for (const hwrm_type type : accepted) chip.firmware.on(type, [](Call&) { return HWRM_ERR_SUCCESS; });
}

}
