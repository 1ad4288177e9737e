// The memories in which the simulated firmware shows its state. Several blocks simulate parts of this firmware. The
// memories are plain bytes: what the host writes there stays until the firmware has something new for that very place.
#pragma once
#include "adapter/chip.h"
#include "formats/bytes.h"
#include "formats/firmware/layout.h"

namespace adapter {

// Where each block keeps its data in the firmware's memory. All of it is within the first 256 KiB.
// clang-format off
namespace place {
// Where each memory starts, and then offsets in the memories SRT and CRT.
inline constexpr uint32_t srt = 0x000000, crt = 0x100000, ape = 0x61000000;
inline constexpr uint32_t header       = 0x00200;
inline constexpr uint32_t memory_map   = 0x00400;
inline constexpr uint32_t uart_control = 0x00580;
inline constexpr uint32_t mailbox      = 0x00600;
inline constexpr uint32_t history      = 0x00800; // the filters and entries of the history follow
inline constexpr uint32_t text_trace   = 0x03000; // also in the APE's memory
inline constexpr uint32_t access_trace = 0x04000;
inline constexpr uint32_t device       = 0x10000; // the device's record, with the virtual functions and the logs
inline constexpr uint32_t management   = 0x20000; // the management record, with its MACs and ports
inline constexpr uint32_t thermal      = 0x28000;
inline constexpr uint32_t options      = 0x2A000; // a copy of the NVRAM's configuration options
inline constexpr uint32_t tasks        = 0x30000; // all objects of the operating system

// Several blocks write these two records.
inline constexpr uint32_t crt_header = crt + header, crt_management = crt + management;
}
// clang-format on

class Scratchpad {
public:
    explicit Scratchpad(Chip& board); // blocks call chip.own<Scratchpad>() instead

    uint32_t size() const;
    uint32_t now() const; // time since power-on, in tenths of a second

    // Returns the bytes themselves, in any of the three memories. The functions that watch these bytes aren't called.
    std::span<uint8_t> at(uint32_t address, uint32_t size);
    template <class Plain> Plain get(uint32_t address) { return formats::get<Plain>(at(address, sizeof(Plain))); }
    template <class Plain> void put(uint32_t address, const Plain& value) {
        formats::put(at(address, sizeof value), 0, value);
    }
    uint32_t get(uint32_t record, const firmware::member& member, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, uint64_t value, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, std::string_view text);

    // Calls ACT before each read of these bytes and after each write, whoever accesses them. ACT isn't called while the
    // firmware doesn't run.
    void watch(uint32_t address, uint32_t size, std::function<void()> act);

    // The host's writes to these bytes are ignored until it has unlocked them by the command `unlock_grcp`.
    void guard(uint32_t address, uint32_t size);

    // Writes a line with the time into the text trace of a processor's firmware.
    void say(std::string_view line, uint32_t memory = place::crt);

    // These functions access any address as the firmware does. Its accesses to registers are recorded in a trace of
    // their own.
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
