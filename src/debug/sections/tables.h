// Prints the tables in the chip's memories, with a line for each entry.
#pragma once
#include "chip/addresses.h"
#include "debug/sections/lines.h"
#include "formats/bits.h"
#include <algorithm>

namespace debug {

// An entry of a table, used as one string of bits. Bit 0 is the lowest bit of the first dword. All bits after the last
// dword are 0.
struct entry {
    dwords words;
    uint32_t number = 0, address = 0;

    uint32_t operator()(formats::field where) const { return static_cast<uint32_t>(formats::get(words, where)); }
    uint32_t operator()(unsigned low, unsigned high) const;
    uint32_t operator[](unsigned bit) const { return (*this)(bit, bit); }

    bool blank() const;
    bool dead() const { return words[0] == chip::dead_register; }
    // Returns the first COUNT dwords in hexadecimal, with dots between them. The last of these dwords comes first.
    std::string dotted(size_t count) const;
};

entry read_entry(view from, uint32_t address, uint32_t dwords_each);

// Says what a column of a printed table shows: some bits of the table's entry, as a number or by a name. The bits are
// LOW to HIGH. If there are TEXTS, the value of these bits is the index of the name.
struct column {
    constexpr column() = default;
    constexpr column(formats::field where, std::span<const char* const> texts = {}) : bits(where), names(texts) {}
    constexpr column(uint16_t bit) : bits{bit, 1} {}
    constexpr column(uint16_t low, uint16_t high, std::span<const char* const> texts = {})
        : bits{low, static_cast<uint8_t>(high - low + 1)}, names(texts) {}

    formats::field bits{};
    std::span<const char* const> names{};
    bool of_number = false; // if true, the column shows bits of the entry's number, not of its contents
};

constexpr column number_bits(uint16_t low, uint16_t high) {
    column part(low, high);
    part.of_number = true;
    return part;
}
inline constexpr column number = number_bits(0, 31);

// A line of a table: a format, and a column for each conversion in the format. If their numbers differ, the program
// doesn't compile.
class line {
public:
    consteval line(const char* format, std::initializer_list<column> shown) : text(format), count(shown.size()) {
        if (conversions_in(format) != count) throw "the format and its columns don't match";
        std::copy(shown.begin(), shown.end(), columns.begin());
    }
    std::string of(const entry& it) const;

private:
    const char* text;
    size_t count;
    std::array<column, 24> columns{};
};

// The heading of a table. It is printed together with the first row, so a table without rows has no heading.
class heading {
public:
    explicit heading(std::string head) : text(std::move(head)) {}
    void print_row(const std::string& row);
    bool shown() const { return printed; }

private:
    std::string text;
    bool printed = false;
};

struct memory {
    view from;
    uint32_t address, entries, dwords_each = 1;

    entry operator[](uint32_t index) const;
    void each(const std::function<void(const entry&)>& visit) const; // calls VISIT for each entry that isn't blank
    // Does the same as `each`, but stops at an entry that reads as 0xDEADDEAD: there the memory ends.
    void walk(const std::function<void(const entry&)>& visit) const;
};

constexpr bool is_chosen(int choice, uint32_t index) { return static_cast<uint32_t>(choice) == index; }
constexpr bool is_asked(int choice, uint32_t index) { return choice == every || is_chosen(choice, index); }

// A memory that is printed with a row for each entry that isn't blank.
struct table {
    const char* title; // a format for the number of entries and for their address
    const char* head;
    line row;
    const char* raw_name; // the name in the line of raw data, which follows each row if the user wants details
    decltype(&memory::walk) scan = &memory::walk;
};
void show_table(const table& form, const memory& place, bool verbose);
std::string raw_line(const char* name, const entry& it);

}
