#include "adapter/lookups/flow_counters.h"
#include <utility>

namespace adapter {

namespace {

using formats::field, formats::get, formats::set;

constexpr uint32_t ejection = 0x668, region = 0x16524;
constexpr uint32_t ejects = 1 << 16, clears = 1 << 18;
constexpr field rate_us{0, 16}; // of the ejection register
constexpr field region_line{0, 16}, region_size{20, 3};
constexpr field byte_count{0, 35}, packet_count{35, 29};

uint32_t address_of(const Engine& engine, uint32_t counter) {
    return Engine::sram + 8 * (get(engine.read(region), region_line) + counter);
}

void put_record(std::vector<uint8_t>& records, Engine::Side side, uint32_t flow, uint32_t kind, uint64_t value) {
    std::array<uint32_t, 2> record{};
    set(record, {0, 36}, value);
    set(record, {36, 2}, kind);
    set(record, {48, 14}, flow);
    set(record, {63, 1}, side == Engine::transmit);
    formats::put(records, std::array{formats::swapped(record[1]), formats::swapped(record[0])});
}

}

void FlowCounters::count(const Engine& engine, uint32_t counter, size_t bytes) {
    const uint32_t size_code = get(engine.read(region), region_size), control = engine.read(ejection);
    if (size_code == 0 || counter >= 128u << size_code) return;

    const uint32_t address = address_of(engine, counter);
    auto words = engine.read_row<2>(address);
    set(words, byte_count, get(words, byte_count) + bytes);
    set(words, packet_count, get(words, packet_count) + 1);
    engine.write(address, words[0]);
    engine.write(address + 4, words[1]);
    if (!(control & ejects)) return;

    if (changed.empty()) chip.later(get(control, rate_us) * uint64_t{1000}, [this] { eject(); });
    changed.emplace(engine.side, counter);
}

// Sends to the host the values of all counters that have changed. If the host has no buffers for these values, they are
// lost. That happens after a driver is unloaded.
void FlowCounters::eject() {
    enum : uint32_t { bytes, packets };
    std::vector<uint8_t> records;
    for (const auto& [side, counter] : std::exchange(changed, {})) {
        const Engine engine{chip, side};
        const uint32_t address = address_of(engine, counter);
        const auto words = engine.read_row<2>(address);
        put_record(records, side, counter, bytes, get(words, byte_count));
        put_record(records, side, counter, packets, get(words, packet_count));
        if (!(engine.read(ejection) & clears)) continue;

        engine.write(address, 0);
        engine.write(address + 4, 0);
    }
    sink(records);
}

}
