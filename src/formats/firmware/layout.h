// Describes the structures in the firmware's memory: where each member is, and how `cdbg` prints it. The tables for
// this are in the other headers of this folder. Write `cfw_shmem["size"]`, not the member's offset: the compiler
// looks up the name, and reports a name that doesn't exist.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

namespace firmware {

// clang-format off
enum class form : uint8_t {
    // Numbers.
    hex, hexdec, dec, signed_dec, number,
    // Numbers that are printed in a readable form, such as a date, a temperature or a name.
    location, nvram_offset, version, uptime, since_power_on, timestamp, date, calendar, chip_config, temperature,
    fixed_point, voltage, thermal_state, dword_count, dma_length, mbufs, channel, target, event, ring, request, error,
    fault_status,
    // All bytes of the member are printed as one value.
    text, version64, mac, ipv6, host_address, request_set, event_set, sfp_eeprom, hex_dump, dcbx_entries,
    // Members that are structures. An array of them is printed either one after the other, or as a table.
    structure, variant, list, table,
    // lldp_config isn't decoded, and a hole is a gap between two members.
    lldp_config, hole,
};
// clang-format on

// Selects the elements of an array that are printed.
enum class filter : uint8_t { all, valid, with_queues, used_ring, used_completion_ring, used_channel };

// A condition for printing, which depends on members of the structure. It is true if one of MEMBERS has a bit of MASK
// set. But if EQUALS isn't 0, the condition is true if one of MEMBERS has the value EQUALS. Without MEMBERS, the
// condition is always true.
struct condition {
    const char* members = nullptr; // the names of the members, separated by blanks
    uint32_t mask = UINT32_MAX;
    uint32_t equals = 0;
    // From this depth on, the condition is always true. The user of `cdbg` sets the depth: the higher it is, the more
    // details are printed.
    int or_from_depth = INT32_MAX;
};

struct layout;

struct shape {
    constexpr shape(uint16_t bytes, uint16_t elements = 0) : width(bytes), count(elements) {}
    constexpr shape(const layout& inner, uint16_t elements = 0);

    uint16_t width, count; // WIDTH is the size of one element; COUNT is 0 if the member isn't an array
    const layout* type = nullptr;
};

struct member {
    uint16_t offset;
    const char* name;
    shape holds;
    form shown;
    struct {
        const char* names = nullptr; // the names of the values: "0=OFF 1=ON"
        // The names of groups of bits, as in "RX(0:0) TX(1:1){0=OFF 1=ON}". A line break here is also printed.
        const char* groups = nullptr;
        uint32_t valid = 0;     // the only valid value of a signature or a version
        uint8_t name_width = 0; // the width of a value's name, if it is larger than the longest name
        condition only_if;
        struct {
            uint32_t least = 0, most = 0;
        } bounds;
        filter elements = filter::all;
        const char* title = nullptr; // the title of the member's column in a table; null if it is the member's name
        // If this is true, the rows of a table contain the names of a group's values. Otherwise they contain the
        // numbers.
        bool named_in_rows = false;
    } with;

    constexpr uint32_t size() const { return holds.width * (holds.count ? holds.count : 1u); }
    constexpr uint32_t at(uint32_t index) const { return offset + index * holds.width; }
};

struct layout {
    const char* name;
    uint16_t size;
    std::span<const member> members;
    struct {
        condition key; // If this condition is false, the structure is empty, and isn't printed.
        struct {
            // The title line of the table. An '@' stands for a gap between two members. If the text is null, the title
            // line is made from the members.
            const char* header = nullptr;
            const char* row = nullptr; // a format for the index and the values of all members
            uint8_t rule = 0;          // the length of the line below the header, if it differs from the header's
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

// bytes_of() returns the bytes of a member, and element() those of one element of a member. value_of() converts such
// bytes into a number. RECORD must be a complete copy of the structure.
std::span<const uint8_t> bytes_of(std::span<const uint8_t> record, const member& wanted);
std::span<const uint8_t> element(std::span<const uint8_t> record, const member& wanted, uint32_t index);
uint64_t value_of(std::span<const uint8_t> little_endian);
inline uint32_t get(std::span<const uint8_t> record, const member& wanted, uint32_t index = 0) {
    return static_cast<uint32_t>(value_of(element(record, wanted, index)));
}

}
