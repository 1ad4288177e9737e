// The memory in which the simulated firmware shows what it does, for the blocks that play its parts. All of it is plain
// bytes: what somebody pokes stays until the firmware has news for that very place.
#pragma once
#include "adapter/chip.h"
#include "formats/bytes.h"
#include "formats/firmware/layout.h"

namespace adapter {

// Who has which addresses, as the firmware sees them. Everything lies in the first 256 KiB of its memory.
// clang-format off
namespace place {
inline constexpr uint32_t srt = 0x000000, crt = 0x100000, ape = 0x61000000; // the memories; in the first two, at:
inline constexpr uint32_t header       = 0x00200;
inline constexpr uint32_t memory_map   = 0x00400;
inline constexpr uint32_t uart_control = 0x00580;
inline constexpr uint32_t mailbox      = 0x00600;
inline constexpr uint32_t history      = 0x00800; // its filters and entries follow
inline constexpr uint32_t text_trace   = 0x03000; // in the APE's memory too
inline constexpr uint32_t access_trace = 0x04000;
inline constexpr uint32_t device       = 0x10000; // with the records of its virtual functions, and its logs
inline constexpr uint32_t management   = 0x20000; // with its MACs and ports
inline constexpr uint32_t thermal      = 0x28000;
inline constexpr uint32_t options      = 0x2A000; // of the configuration, as the NVRAM had them when it started
inline constexpr uint32_t tasks        = 0x30000; // all objects of the operating system

inline constexpr uint32_t crt_header = crt + header, crt_management = crt + management; // several blocks fill these
}
// clang-format on

class Scratchpad {
public:
    explicit Scratchpad(Chip& board); // as chip.own<Scratchpad>()

    uint32_t size() const;
    uint32_t now() const; // tenths of a second since power came

    // The bytes themselves, in any of the three memories: no watcher runs.
    std::span<uint8_t> at(uint32_t address, uint32_t size);
    template <class Plain> Plain get(uint32_t address) { return formats::get<Plain>(at(address, sizeof(Plain))); }
    template <class Plain> void put(uint32_t address, const Plain& value) {
        formats::put(at(address, sizeof value), 0, value);
    }
    uint32_t get(uint32_t record, const firmware::member& member, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, uint64_t value, uint32_t index = 0);
    void set(uint32_t record, const firmware::member& member, std::string_view text);

    // While the firmware runs, ACT is called before each read of these bytes and after each write, by any road.
    void watch(uint32_t address, uint32_t size, std::function<void()> act);

    void guard(uint32_t address, uint32_t size); // against the host's writes, until `unlock_grcp`

    void say(std::string_view line, uint32_t memory = place::crt); // into its trace, with the time

    // Any address of the processor, as the firmware reaches it: registers show in its trace.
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
inline constexpr uint32_t ape_own_view = 0x100000; // where the APE itself sees its memory

}
