// What the tool needs of the computer on which it runs. The module linux/ implements this for a process of Linux, whose
// computer and adapters are simulated, and uefi/ for the UEFI shell of a real computer.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Dates, waits and the periodic timer all use this clock.
struct Clock {
    virtual ~Clock() = default;
    virtual uint64_t now() = 0; // nanoseconds since 1970
    // waits for this time, and calls the timer's function whenever it is due
    virtual void wait(uint64_t ns) = 0;
    // sets the function of the only periodic timer; a period of 0 stops the timer
    virtual void every(uint64_t period_ns, std::function<void()> tick) = 0;
    // Called before each of the tool's own commands: calls the timer's function if it is due. A simulated clock also
    // moves on.
    virtual void begin_command() = 0;
};

// The memory that an adapter can reach by DMA. The adapter may use other addresses for it than the program.
struct Memory {
    virtual ~Memory() = default;
    // returns a block of zeros, or null if there is no room for it
    virtual void* take(size_t size, size_t align = 64) = 0;
    // frees a block; returns false if there is no such block
    virtual bool give(const void* block) = 0;
    // returns the address at which the adapter reaches PLACE, which must be in a block
    virtual uint64_t dma_address(const void* place) const = 0;
    // returns the SIZE bytes that the adapter reaches at ADDRESS, or nothing if they don't lie within one block
    virtual std::span<uint8_t> at(uint64_t address, uint64_t size) const = 0;
};

// What the tool writes to and reads keys from: a terminal, a pipe, or a list of keys in a test.
struct Console {
    virtual ~Console() = default;
    // whether a person types the input: only then there are prompts, an echo and a line editor
    virtual bool keyboard() const = 0;
    // whether a person reads the output: only then long outputs can pause
    virtual bool screen() const = 0;
    virtual bool write(std::string_view text) = 0; // returns false if TEXT can't be written completely
    virtual bool write_error(std::string_view text) { return write(text); }
    // Whether a key can be read. Waits up to REAL_MS milliseconds for a person to press one, or for ever if it is -1.
    virtual bool key_waiting(int real_ms) = 0;
    // returns the next character or a key code of platform/keys.h, or -1 at the end of the input
    virtual int key() = 0;
    // Discards the keys that were pressed and not yet read. Returns whether any of them wasn't Enter.
    virtual bool drop_keys() { return false; }
    // Discards the tabs, CR and LF that arrive next without a pause. A barcode scanner may send several of them after a
    // code.
    virtual void drop_line_end() {}
    // ATTRIBUTE is 0 to 15, as on the text screen of a PC, or -1 for the colour that the terminal had at the start.
    virtual void colour(int attribute) = 0;
    virtual void clear() = 0;
    virtual void move_cursor(int row, int column) = 0; // row and column count from 0
    virtual void save_cursor() = 0;                    // also hides the cursor
    virtual void restore_cursor() = 0;
};

struct Location {
    uint16_t segment = 0;
    uint8_t bus = 0, device = 0, function = 0;
    bool operator==(const Location&) const = default;
    // Whether both functions are on one PCI bus, as those of one adapter are. Bus numbers are unique only in a segment.
    bool shares_bus(const Location& other) const { return segment == other.segment && bus == other.bus; }
};

// One PCI function. Each access returns 0, or -1 if the function doesn't respond.
struct PciFunction {
    virtual ~PciFunction() = default;
    virtual Location location() const = 0;
    virtual int config_read(uint32_t offset, int width, uint32_t& value) = 0; // WIDTH is 1, 2 or 4 bytes
    virtual int config_write(uint32_t offset, int width, uint32_t value) = 0;
    // BAR is 0, 1 or 2, and means a pair of 32-bit base address registers. WIDTH is 1, 2, 4 or 8 bytes.
    virtual int bar_read(int bar, uint64_t offset, int width, uint64_t& value) = 0;
    virtual int bar_write(int bar, uint64_t offset, int width, uint64_t value) = 0;
};

struct SerialPort {
    virtual ~SerialPort() = default;
    virtual uint32_t baud() const = 0;
    virtual size_t write(std::span<const uint8_t> bytes) = 0; // returns the number of bytes that the port has accepted
    // returns the number of bytes received, 0 if there are none
    virtual size_t read(std::span<uint8_t> bytes) = 0;
};

// A network driver that the operating system or the firmware has loaded, and how to unload it.
struct Driver {
    std::string name;
    std::function<bool()> unload;
};

// The operating system, or the firmware, that has started the tool.
struct System {
    virtual ~System() = default;
    // Calls platform::interrupt() when Ctrl-C is pressed, whatever the tool is doing then.
    virtual void catch_ctrl_c() = 0;
    // While HELD is true, requests to end or to stop the tool have to wait.
    virtual void hold_endings(bool held) = 0;
    // Runs a line of the system's own shell, and waits for its end. Returns whether it has succeeded.
    virtual bool run_line(const std::string& line) = 0;
    // Runs a program, to which each of WORDS is passed unchanged. The first of WORDS is the program's path. Its output
    // is written to the file LOG. Returns an error message, or an empty string.
    virtual std::string run_program(std::span<const std::string> words, const std::string& log) = 0;
    // the largest exit code that the system passes on to whoever has started the tool
    virtual int largest_exit_code() const = 0;
};

struct Host {
    Clock& clock;
    Memory& memory;
    Console& console;
    System& system;
    std::vector<std::unique_ptr<PciFunction>> functions;
    std::vector<std::unique_ptr<SerialPort>> serial; // the index is the port's number; an entry can be null
    std::vector<Driver> drivers;
    // Returns the virtual PCI function (VF) at this place, or null if it can't be reached. BARS are the addresses of
    // its memory. If this member is empty, FUNCTIONS already has all VFs.
    std::function<std::unique_ptr<PciFunction>(Location, const std::array<uint64_t, 3>& bars)> reach_vf;
};

}
