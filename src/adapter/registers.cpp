#include "adapter/registers.h"
#include <algorithm>
#include <new>
#include <sys/mman.h>

namespace adapter {

namespace {

constexpr size_t space = size_t{1} << 32;

constexpr uint32_t flush_request = 0x2058;
constexpr uint32_t delay_timer = 0x30400A8, time_stamp = 0x30400B0; // in microseconds
constexpr uint32_t port_macro_select = 0x25000C, port_macro_write = 0x250010, port_macro_read = 0x250014;

// A register reads as what was written to it in the bits KEEP, and ones in SET, and in FLUSHED while a flush
// of the chip's target interface is asked for.
struct rule {
    uint32_t address, count, keep, set, flushed;
};

constexpr rule rules[] = {
    {0x80010, 1, ~6u, 2, 4},              // transmit buffer descriptors: ready
    {0x8E000, 1024, 0, 4, 0},             // their rings: set up, not busy
    {0x100048, 1, ~2u, 2, 0},             // transmit flush: done
    {0x10004C, 1, 0, 0, 0},               // and without an error
    {0x11D000, 1024, 0, 0, 0},            // transmit queues: empty
    {0x1C0010, 1, 0, 1, 0},               // packet flush of port 0: done
    {0x1D0010, 1, 0, 1, 0},               // port 1
    {0x1E0010, 1, 0, 1, 0},               // port 2
    {0x1F0010, 1, 0, 1, 0},               // port 3
    {0x216B84, 1, 0, 0, 0},               // receive flush: done, the command clears itself
    {0x250000, 1, ~0x20000u, 0x20000, 0}, // port macro: granted
    {0x250008, 1, ~1u, 0, 0},             // port macro: not busy
    {port_macro_read, 1, 0, 0, 0},
    {0x260030, 1, ~2u, 0, 2},                  // target flush: done
    {0x30D000, 1, ~2u, 0, 2},                  // the same for completions
    {0x30D080, 128, 0, ~0u, 0},                // completion rings: flushed, a bit each
    {0x318000, 1024, 0, 4, 0},                 // completion rings: set up, not busy
    {0x400010, 1, ~6u, 2, 4},                  // receive buffer descriptors: ready
    {0x40E000, 1024, 0, 4, 0},                 // their rings: set up, not busy
    {0x1400000, 1, 0, 0xAAA, 0},               // receive tables: initialised
    {0x1480004, 1, 0, 1, 0},                   // receive decoder: flushed
    {0x14D5000, 1024, 0, 0, 0},                // receive queues: empty
    {0x1500000, 1, 0, 0x2AA0000, 0},           // aggregation tables: initialised
    {0x1500010, 1, 0, 0, 0},                   // aggregation: flushed
    {0x3040004, 1, ~0xF000000u, 0x6000000, 0}, // the management processor runs
    {delay_timer, 1, 0, 0, 0},
    {time_stamp, 1, 0, 0, 0},
};

constexpr uint32_t page_of(uint32_t address) { return address >> 12; }

static_assert(std::ranges::is_sorted(rules, {}, &rule::address));
static_assert(std::ranges::all_of(rules, [](const rule& r) {
    return page_of(r.address) == page_of(r.address + r.count * 4 - 1);
}));

}

Registers::Registers(platform::Clock& time) : clock(time), first_rule(page_of(~0u) + 1) {
    void* const mapped =
        mmap(nullptr, space, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    words = static_cast<uint32_t*>(mapped);
    for (size_t i = std::size(rules); i > 0; --i) first_rule[page_of(rules[i - 1].address)] = static_cast<uint8_t>(i);
}

Registers::~Registers() { munmap(words, space); }

uint32_t Registers::read(uint32_t address) {
    const uint32_t stored = words[address / 4];
    const size_t first = first_rule[page_of(address)];
    if (first == 0) return stored;

    const rule* r = &rules[first - 1];
    while (r != std::end(rules) && address >= r->address + r->count * 4) ++r;
    if (r == std::end(rules) || address < r->address) return stored;
    if (address == delay_timer || address == time_stamp) return static_cast<uint32_t>(clock.now() / 1000);
    if (address == port_macro_read) return port_macro.read();
    return (stored & r->keep) | r->set | (words[flush_request / 4] & 1 ? r->flushed : 0);
}

void Registers::write(uint32_t address, uint32_t value) {
    words[address / 4] = value;
    if (address == port_macro_write) port_macro.write(value);
    if (address == port_macro_select) {
        port_macro.selected = value;
        port_macro.high = false;
    }
}

uint32_t Registers::PortMacro::read() {
    const uint64_t value = values[selected];
    high = !high;
    return static_cast<uint32_t>(high ? value : value >> 32);
}

void Registers::PortMacro::write(uint32_t word) {
    uint64_t& value = values[selected];
    high = !high;
    value = high ? word : static_cast<uint32_t>(value) | uint64_t{word} << 32;
}

}
