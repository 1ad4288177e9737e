#include "adapter/registers.h"
#include <new>
#include <sys/mman.h>

namespace adapter {

namespace {

constexpr size_t space = size_t(1) << 32;

constexpr uint32_t flush_request = 0x2058, time_stamp = 0x30400B0;
constexpr uint32_t port_macro_select = 0x25000C, port_macro_write = 0x250010, port_macro_read = 0x250014;

// A register reads as what was written to it in the bits KEEP, and ones in SET, and in FLUSHED while a flush
// of the chip's target interface is asked for.
struct rule {
    uint32_t address, count, keep, set, flushed;
};

constexpr rule rules[] = {
    {0x80010, 1, ~6u, 2, 4}, // buffer-descriptor engines: ready, flushed
    {0x400010, 1, ~6u, 2, 4},
    {0x8E000, 1024, 0, 4, 0}, // their rings, and the completion rings: set up, not busy
    {0x40E000, 1024, 0, 4, 0},
    {0x318000, 1024, 0, 4, 0},
    {0x100048, 1, ~2u, 2, 0}, // transmit flush: done
    {0x10004C, 1, 0, 0, 0},
    {0x11D000, 1024, 0, 0, 0}, // queues: empty
    {0x14D5000, 1024, 0, 0, 0},
    {0x1C0010, 1, 0, 1, 0}, // packet flush of ports 0 to 3, and of the receive engine: done
    {0x1D0010, 1, 0, 1, 0},
    {0x1E0010, 1, 0, 1, 0},
    {0x1F0010, 1, 0, 1, 0},
    {0x1480004, 1, 0, 1, 0},
    {0x216B84, 1, 0, 0, 0}, // flush commands clear themselves
    {0x1500010, 1, 0, 0, 0},
    {0x250000, 1, ~0x20000u, 0x20000, 0}, // port macro: granted, not busy
    {0x250008, 1, ~1u, 0, 0},
    {port_macro_select, 3, ~0u, 0, 0},
    {0x260030, 1, ~2u, 0, 2},
    {0x30D000, 1, ~2u, 0, 2},
    {0x30D080, 128, 0, ~0u, 0},  // completion rings: flushed, a bit each
    {0x1400000, 1, 0, 0xAAA, 0}, // tables: initialised
    {0x1500000, 1, 0, 0x2AA0000, 0},
    {0x3040004, 1, ~0xF000000u, 0x6000000, 0}, // the management processor runs
    {time_stamp, 1, 0, 0, 0},
};

const rule* find_rule(uint32_t address) {
    for (const rule& r : rules) {
        if (address - r.address < r.count * 4) return &r;
    }
    return nullptr;
}

}

Registers::Registers(platform::Clock& time) : clock(time) {
    void* mapped = mmap(nullptr, space, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    words = static_cast<uint32_t*>(mapped);
    for (const rule& r : rules) ruled.set(r.address >> 12);
}

Registers::~Registers() { munmap(words, space); }

uint32_t Registers::read(uint32_t address) {
    const uint32_t stored = words[address / 4];
    if (!ruled[address >> 12]) return stored;

    if (address == time_stamp) return static_cast<uint32_t>(clock.now() / 1000);
    if (address == port_macro_read) return port_macro.read();
    const rule* r = find_rule(address);
    if (r == nullptr) return stored;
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

uint32_t* Registers::plain_page(uint32_t address) const {
    return ruled[address >> 12] ? nullptr : words + (address >> 12) * 1024;
}

uint32_t Registers::PortMacro::read() {
    const uint64_t value = values[selected];
    high = !high;
    return static_cast<uint32_t>(high ? value : value >> 32);
}

void Registers::PortMacro::write(uint32_t word) {
    uint64_t& value = values[selected];
    high = !high;
    value = high ? word : (value & ~0u) | uint64_t(word) << 32;
}

}
