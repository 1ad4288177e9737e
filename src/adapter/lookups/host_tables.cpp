// Exact match in host memory (EEM): searches for a key in tables that a driver keeps in host memory. The engine's
// registers hold the addresses of these tables.
#include "adapter/lookups/exact_match.h"

namespace adapter {

namespace {

using formats::field, formats::get;

constexpr uint32_t functions_of_partitions = 0x43C, config = 0x162C0, tables = 0x16380, pages = 0x34000,
                   addresses = 0x35000;
constexpr uint32_t is_on = 1u << 31, area_is_valid = 1;
constexpr uint32_t long_entries = 0x1000, table_is_valid = 0x2000; // bits of a table's register
constexpr field size_code{8, 4};
constexpr uint32_t fewest_entries = 32 << 10, second_tables = 16;

formats::bytes area(const Engine& engine, uint32_t number, uint64_t offset, uint32_t size) {
    if (!(engine.read(pages + 16 * number) & area_is_valid)) return {};

    const auto [low, high] = engine.read_row<2>(addresses + 8 * number);
    return engine.chip.host_memory((uint64_t{high} << 32 | low) + offset, size);
}

// Returns the match if ENTRY holds KEY, or nothing. An entry is one long little-endian number. Its highest 32 bits are
// the header, the action follows, and then the key.
std::optional<Match> read_entry(formats::bytes entry, const ExactKey& key) {
    constexpr uint32_t valid = 0xC0000000, action_in_chip = 4; // bits of the header
    constexpr field priority{28, 2}, key_bits{8, 20};
    if (entry.empty()) return {};

    const auto header = formats::get<uint32_t>(entry, entry.size() - 4),
               action = formats::get<uint32_t>(entry, entry.size() - 8);
    if ((header & valid) != valid || !(header & action_in_chip) || get(header, key_bits) != key.bits) return {};
    for (size_t i = 0; 8 * i < key.bits; ++i) {
        if (i + 9 > entry.size() || entry[entry.size() - 9 - i] != key.bytes[i]) return {};
    }
    return Match{action, get(header, priority)};
}

}

// Searches the tables of the PCI function that owns PARTITION. Each function has two sets of tables. A bit in the
// configuration register says whether the PCI function uses the second set.
std::optional<Match> find_in_host(const Engine& engine, uint32_t partition, const ExactKey& key, const Hashes& hashes) {
    const uint32_t modes = engine.read(config);
    if (!(modes & is_on)) return {};

    const uint32_t function = engine.read(functions_of_partitions + 4 * (partition / 8)) >> 4 * (partition % 8) & 0xF;
    const uint32_t number = function + (modes >> function & 1 ? second_tables : 0),
                   table = engine.read(tables + 4 * number);
    if (!(table & table_is_valid)) return {};

    const uint32_t size = table & long_entries ? 64 : 32, last = (fewest_entries << get(table, size_code)) - 1;
    const formats::bytes by_crc = area(engine, 4 * number, uint64_t{hashes.crc & last} * size, size);
    if (const auto match = read_entry(by_crc, key)) return match;
    return read_entry(area(engine, 4 * number + 1, uint64_t{hashes.lookup3 & last} * size, size), key);
}

}
