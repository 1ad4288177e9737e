// How a structure of the firmware is laid out, and how each of its members is shown. The tables beside this file
// are the one place for their offsets: `cfw_shmem["size"]` is looked up, and checked, by the compiler.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

namespace firmware {

// clang-format off
enum class form : uint8_t {
    // Numbers.
    hex, hexdec, dec, signed_dec, number,
    // One value in words.
    location, nvram_offset, version, uptime, since_power_on, timestamp, date, calendar, chip_config, temperature,
    fixed_point, voltage, thermal_state, dword_count, dma_length, mbufs, channel, target, event, ring, request, error,
    fault_status,
    // All bytes of the member as one value.
    text, version64, mac, ipv6, host_address, request_set, event_set, sfp_eeprom, hex_dump, dcbx_entries,
    // Members with a layout: one of them, or an array shown element by element or as the rows of a table.
    structure, variant, list, table,
    // Not decoded; a gap.
    lldp_config, hole,
};
// clang-format on

// Which elements of an array are worth showing.
enum class filter : uint8_t { all, valid, with_queues, used_ring, used_completion_ring, used_channel };

// Holds when one of the members has a bit of the mask set, or has the value EQUALS; always without members.
struct condition {
    const char* members = nullptr; // their names, with blanks between them
    uint32_t mask = UINT32_MAX;
    uint32_t equals = 0;
    int or_from_depth = INT32_MAX;
};

struct layout;

struct shape {
    constexpr shape(uint16_t bytes, uint16_t elements = 0) : width(bytes), count(elements) {}
    constexpr shape(const layout& inner, uint16_t elements = 0);

    uint16_t width, count; // of an element; 0: no array
    const layout* type = nullptr;
};

struct member {
    uint16_t offset;
    const char* name;
    shape holds;
    form shown;
    struct {
        const char* names = nullptr;  // of values: "0=OFF 1=ON"
        const char* groups = nullptr; // of bits, in the lines that they are shown in: "RX(0:0) TX(1:1){0=OFF 1=ON}"
        uint32_t valid = 0;           // the one value of a signature or version
        uint8_t name_width = 0;       // where it is more than the longest name's
        condition only_if;
        struct {
            uint32_t least = 0, most = 0;
        } bounds;
        filter elements = filter::all;
        const char* title = nullptr; // of its column, where that isn't its name
        bool named_in_rows = false;  // its groups of bits; otherwise a row has their numbers
    } with;

    constexpr uint32_t size() const { return holds.width * (holds.count ? holds.count : 1u); }
    constexpr uint32_t at(uint32_t index) const { return offset + index * holds.width; }
};

struct layout {
    const char* name;
    uint16_t size;
    std::span<const member> members;
    struct {
        condition key; // an entry that fails it is empty
        struct {
            const char* header = nullptr; // with an '@' for each hole; null: made from the members
            const char* row = nullptr;    // formats the index, then each member's value or bit groups
            uint8_t rule = 0;             // its length, where that isn't the header's
        } columns;
    } with;

    constexpr const member* find(std::string_view wanted) const {
        for (const member& candidate : members)
            if (wanted == candidate.name) return &candidate;
        return nullptr;
    }
    consteval const member& operator[](std::string_view wanted) const { return *find(wanted); }
    consteval uint32_t signature() const { return (*this)["signature"].with.valid; }
};

constexpr shape::shape(const layout& inner, uint16_t elements) : width(inner.size), count(elements), type(&inner) {}

// The bytes of a member or of one of its elements, and their value. RECORD is a whole copy of the structure.
std::span<const uint8_t> bytes_of(std::span<const uint8_t> record, const member& wanted);
std::span<const uint8_t> element(std::span<const uint8_t> record, const member& wanted, uint32_t index);
uint64_t value_of(std::span<const uint8_t> little_endian);
inline uint32_t get(std::span<const uint8_t> record, const member& wanted, uint32_t index = 0) {
    return static_cast<uint32_t>(value_of(element(record, wanted, index)));
}

}
