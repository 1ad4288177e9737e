#include "adapter/parts/scratchpad.h"
#include "formats/firmware/anchors.h"
#include "formats/text.h"

namespace adapter {

namespace {

using firmware::register_access;
using firmware::trace_head;

constexpr uint64_t tenth_ns = 100'000'000;
constexpr uint32_t host_boot_time = 300; // when the tool starts, the adapter has had power for 30 s

// Converts an address in one of the three memories, as the simulated firmware uses it, to the address at which the host
// sees the same byte.
uint32_t for_host(uint32_t address) {
    constexpr uint32_t srt = 0x80000000, crt = 0x03100000, ape = 0x03300000;
    if (address >= place::ape) return address - place::ape + ape;
    return address >= place::crt ? address - place::crt + crt : address - place::srt + srt;
}

// Returns the address at which a memory begins for its own processor. A trace stores the position of its next entry as
// such an address.
uint32_t own_view(uint32_t memory) { return memory == place::ape ? ape_own_view : memory; }

bool is_memory(uint32_t address) { return address < 0x200000 || address >> 28 == 6; }

}

Scratchpad::Scratchpad(Chip& board) : chip(board), powered_ns(board.clock.now() - host_boot_time * tenth_ns) {
    for (const uint32_t memory : {place::crt, place::srt, place::ape}) chip.registers.join(for_host(memory), size());
    open_trace(place::crt);
    if (chip.model.has_srt()) open_trace(place::srt);
    if (!chip.model.has_dazorez()) open_trace(place::ape);

    constexpr uint32_t ring = place::crt + place::access_trace;
    put(ring, trace_head{trace_head::valid, ring + sizeof(register_access)});
}

uint32_t Scratchpad::size() const { return chip.model.chip == chip_cfg::nimbra_b ? 0x80000 : 0xA0000; }

uint32_t Scratchpad::now() const { return static_cast<uint32_t>((chip.clock.now() - powered_ns) / tenth_ns); }

std::span<uint8_t> Scratchpad::at(uint32_t address, uint32_t size) {
    return {reinterpret_cast<uint8_t*>(&chip.registers.stored(for_host(address))) + address % 4, size};
}

uint32_t Scratchpad::get(uint32_t record, const firmware::member& member, uint32_t index) {
    return static_cast<uint32_t>(firmware::value_of(at(record + member.at(index), member.holds.width)));
}

void Scratchpad::set(uint32_t record, const firmware::member& member, uint64_t value, uint32_t index) {
    for (uint8_t& byte : at(record + member.at(index), member.holds.width)) {
        byte = static_cast<uint8_t>(value);
        value >>= 8;
    }
}

void Scratchpad::set(uint32_t record, const firmware::member& member, std::string_view text) {
    const auto bytes = at(record + member.offset, member.size());
    std::ranges::fill(bytes, 0);
    std::ranges::copy(text.substr(0, bytes.size()), bytes.begin());
}

void Scratchpad::watch(uint32_t address, uint32_t size, std::function<void()> act) {
    const auto before_read = [this, act](uint32_t there) {
        if (chip.firmware.runs()) act();
        return chip.registers.stored(there);
    };
    const auto after_write = [this, act](uint32_t there, uint32_t value) {
        chip.registers.stored(there) = value;
        if (chip.firmware.runs()) act();
    };
    chip.registers.claim(for_host(address), size, before_read, after_write);
}

// On a chip with a Dazorez, the management processor of newer chips, the host sees this memory at two addresses. So the
// bytes are guarded at both addresses.
void Scratchpad::guard(uint32_t address, uint32_t size) {
    for (const uint32_t there : {for_host(address), address | 0x80000000}) chip.guarded.push_back({there, size});
}

void Scratchpad::open_trace(uint32_t memory) {
    const uint32_t first = own_view(memory) + place::text_trace + sizeof(trace_head);
    put(memory + place::text_trace, trace_head{trace_head::valid, first});
}

void Scratchpad::say(std::string_view line, uint32_t memory) {
    const uint32_t time = now();
    const std::string stamp = format("%5u.%u ", time / 10, time % 10);

    const uint32_t ring = memory + place::text_trace, seen_at = own_view(memory) + place::text_trace;
    const auto bytes = at(ring, text_trace_size);
    auto head = get<trace_head>(ring);
    uint32_t next = head.cursor - seen_at;
    for (const char character : stamp + std::string(line) + "\n") {
        if (next < sizeof head || next >= bytes.size()) next = sizeof head;
        bytes[next++] = static_cast<uint8_t>(character);
    }
    head.cursor = seen_at + next;
    put(ring, head);
}

void Scratchpad::note_access(uint32_t kind, uint32_t address, uint32_t value) {
    constexpr uint32_t ring = place::crt + place::access_trace, step = sizeof(register_access);
    if (is_memory(address)) return;

    auto head = get<trace_head>(ring);
    if (head.cursor < ring + step || head.cursor > ring + register_access::ring_size - step) head.cursor = ring + step;
    put(head.cursor, register_access{kind | (++accesses & ~register_access::writes), address, value});
    head.cursor += step;
    put(ring, head);
}

uint32_t Scratchpad::load(uint32_t address) {
    const uint32_t value = chip.processor.read(address);
    note_access(0, address, value);
    return value;
}

void Scratchpad::store(uint32_t address, uint32_t value) {
    note_access(register_access::writes, address, value);
    chip.processor.write(address, value);
}

}
