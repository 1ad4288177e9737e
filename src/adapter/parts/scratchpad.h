// The memories in which the simulated firmware shows its state, such as logs and temperatures. These memories are plain
// bytes: what the host writes there stays until the firmware writes something new at the same address. Several blocks
// simulate parts of the firmware, and use this class for it. There are up to three such memories:
// - CRT: the memory of the management processor's firmware.
// - SRT: the memory of a second firmware image, which only a Tavik has.
// - APE: the memory of the processor that talks to the board's management controller.
#pragma once
#include "adapter/chip.h"
#include "formats/bytes.h"
#include "formats/firmware/layout.h"

namespace adapter {

// Where each block keeps its data in the memories SRT and CRT. All of it is within the first 256 KiB.
// clang-format off
namespace place {
// The addresses at which the three memories start. The constants after them are offsets in the memories SRT and CRT.
inline constexpr uint32_t srt = 0x000000, crt = 0x100000, ape = 0x61000000;
inline constexpr uint32_t header       = 0x00200;
inline constexpr uint32_t memory_map   = 0x00400;
inline constexpr uint32_t uart_control = 0x00580;
inline constexpr uint32_t mailbox      = 0x00600;
inline constexpr uint32_t history      = 0x00800; // followed by the filters and entries of the history
inline constexpr uint32_t text_trace   = 0x03000; // also in the APE's memory
inline constexpr uint32_t access_trace = 0x04000;
inline constexpr uint32_t device       = 0x10000; // the device's record, with the virtual functions and the logs
inline constexpr uint32_t management   = 0x20000; // the management record, with its MACs and ports
inline constexpr uint32_t thermal      = 0x28000;
inline constexpr uint32_t options      = 0x2A000; // a copy of the NVRAM's configuration options
inline constexpr uint32_t tasks        = 0x30000; // all objects of the operating system

// The addresses of the firmware's header and of the management record in the CRT's memory.
inline constexpr uint32_t crt_header = crt + header, crt_management = crt + management;
}
// clang-format on

class Scratchpad {
public:
    explicit Scratchpad(Chip& board); // blocks call chip.own<Scratchpad>() instead

    uint32_t size() const;
    uint32_t now() const; // time since power-on, in tenths of a second

    // Returns SIZE bytes of one of the three memories, for reading and writing. Such an access doesn't call the
    // functions that watch() has registered.
    std::span<uint8_t> at(uint32_t address, uint32_t size);
    template <class Plain> Plain get(uint32_t address) { return formats::get<Plain>(at(address, sizeof(Plain))); }
    template <class Plain> void put(uint32_t address, const Plain& value) {
        formats::put(at(address, sizeof value), 0, value);
    }
    uint32_t get(uint32_t record, const firmware::member& member, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, uint64_t value, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, std::string_view text);

    // Calls ACT before each read of these bytes, and after each write. This is done for all accesses except those
    // through at(), get(), put() and set(). ACT isn't called while the firmware isn't running.
    void watch(uint32_t address, uint32_t size, std::function<void()> act);

    // Makes the chip ignore the host's writes to these bytes, until the host unlocks them by the command `unlock_grcp`.
    void guard(uint32_t address, uint32_t size);

    // Adds LINE, with the time before it, to the text trace in MEMORY. A text trace is the log of one firmware image.
    void say(std::string_view line, uint32_t memory = place::crt);

    // These functions access any address of the management processor, as its firmware does. reaches() returns whether
    // there is anything at the address. load() and store() also record each access to a register in the access trace.
    bool reaches(uint32_t address) const { return chip.processor.is_claimed(address); }
    uint32_t load(uint32_t address);
    void store(uint32_t address, uint32_t value);

private:
    void open_trace(uint32_t memory);
    void note_access(uint32_t kind, uint32_t address, uint32_t value);

    Chip& chip;
    const uint64_t powered_ns;
    uint32_t accesses = 0;
};

inline constexpr uint32_t text_trace_size = 0x1000;
inline constexpr uint32_t ape_own_view = 0x100000; // the address at which the APE itself sees its memory

}
