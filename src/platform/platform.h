// What the tool needs of a host. A real host or the simulated adapter stands behind it.
#pragma once
#include "platform/arena.h"
#include "platform/clock.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// A terminal, a pipe, or a test's list of keys.
struct Console {
    virtual ~Console() = default;
    virtual bool keyboard() const = 0;             // a person types: prompts, echo, history
    virtual bool screen() const = 0;               // a person reads: with a keyboard the pager may pause
    virtual bool write(std::string_view text) = 0; // false: nobody reads any more
    virtual bool write_error(std::string_view text) { return write(text); }
    virtual bool key_waiting(int real_ms) = 0; // waits at most so long for a person; -1: for ever
    virtual int key() = 0;                     // a key code of platform/keys.h; -1 at the end of input
    virtual void drop_keys() {}                // that a person has typed ahead
    virtual void colour(int attribute) = 0;    // 0 to 15 as on a PC's text screen; -1: as it was at the start
    virtual void clear() = 0;
    virtual void move_cursor(int row, int column) = 0; // from 0
    virtual void save_cursor() = 0;                    // and hides it
    virtual void restore_cursor() = 0;
};

struct Location {
    uint16_t segment = 0;
    uint8_t bus = 0, device = 0, function = 0;
    bool operator==(const Location&) const = default;
    // As the functions of one adapter do. Each segment counts its buses anew.
    bool shares_bus(const Location& other) const { return segment == other.segment && bus == other.bus; }
};

// Every access answers 0, or -1 when the function doesn't.
struct PciFunction {
    virtual ~PciFunction() = default;
    virtual Location location() const = 0;
    virtual int config_read(uint32_t offset, int width, uint32_t& value) = 0; // width in bytes: 1, 2 or 4
    virtual int config_write(uint32_t offset, int width, uint32_t value) = 0;
    virtual int bar_read(int bar, uint64_t offset, int width,
                         uint64_t& value) = 0; // the BAR pair 0, 1 or 2; width to 8
    virtual int bar_write(int bar, uint64_t offset, int width, uint64_t value) = 0;
};

struct SerialPort {
    virtual ~SerialPort() = default;
    virtual uint32_t baud() const = 0;
    virtual size_t write(std::span<const uint8_t> bytes) = 0; // bytes taken
    virtual size_t read(std::span<uint8_t> bytes) = 0;        // bytes that have come, 0 for none
};

// A driver that the host itself loaded for some device.
struct Driver {
    std::string name;
    std::function<bool()> unload;
};

struct Host {
    Clock& clock;
    Arena& memory;
    Console& console;
    std::vector<std::unique_ptr<PciFunction>> functions;
    std::vector<std::unique_ptr<SerialPort>> serial; // by port number; may hold null
    std::vector<Driver> drivers;
};

}
