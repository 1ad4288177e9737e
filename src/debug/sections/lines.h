// Helpers for the sections of `cdbg`. A section prints the registers of one block of the chip as text. The helpers take
// bits and fields out of a register's value, by the bit numbers of the chip's manual.
#pragma once
#include "debug/format.h"
#include "debug/sections/sections.h"
#include "shell/print.h"

namespace debug {

struct flag {
    unsigned bit;
    const char* set;
    const char* clear = "";
};

// The value of one register.
struct reg {
    uint32_t all;

    uint32_t operator[](unsigned bit) const { return all >> bit & 1; }
    uint32_t operator()(unsigned low, unsigned high) const { return all >> low & UINT32_MAX >> (31 - high + low); }
    const char* when(unsigned bit, const char* set, const char* clear = "") const { return (*this)[bit] ? set : clear; }

    // Returns a text that describes the bits in NAMES. Each flag in NAMES has two texts, one for a set bit and one for
    // a clear bit.
    std::string flags(std::span<const flag> names) const;
    std::string flags(std::initializer_list<flag> names) const { return flags(std::span(names)); }
    // Looks at the lowest COUNT bits, and returns the numbers of those that are set, each one printed with FORMAT.
    std::string numbers(const char* format, unsigned count) const;

    operator value() const { return all; }
};

inline reg host_reg(uint32_t address) { return {fetch(view::host, address)}; }
// Returns the chip's clock, a register that counts tenths of a second. A reset doesn't set it back.
inline reg sticky_timer() { return {fetch(view::rodod, 0xB00110B0)}; }

void say_unsupported_chip();

// A copy of neighbouring registers, which are read together.
struct registers {
    registers(view from, uint32_t address, uint32_t count) : base(address), words(fetch(from, address, count)) {}

    // Some blocks have gaps between their registers, and these gaps mustn't be read. A run is a row of COUNT registers
    // without a gap. It begins OFFSET bytes after the start of the block. Only the runs are read. In the copy, the gaps
    // are filled with zeros.
    struct run {
        uint32_t offset, count;
    };
    registers(view from, uint32_t address, std::initializer_list<run> runs);

    reg operator[](uint32_t offset) const { return {words.at(offset / 4)}; } // OFFSET is in bytes
    bool has_bit(uint32_t number) const { return (*this)[number / 32 * 4][number % 32]; }
    void dump() const;
    void dump_paragraph() const; // followed by an empty line
    void dump(run part) const;

    uint32_t base;
    dwords words;
};

consteval size_t conversions_in(const char* format) {
    size_t found = 0;
    for (; *format; ++format) found += *format == '%' && *++format != '%';
    return found;
}

// A format that has exactly COUNT conversions. With any other number, the program doesn't compile.
template <size_t count> struct format_for {
    consteval format_for(const char* format) : text(format) {
        if (conversions_in(format) != count) throw "the format and its values don't match";
    }
    const char* text;
};

// Prints like `say`, but the values may also be registers and strings. FORMAT has the conversions of `fill`.
template <class... Values> void print(format_for<sizeof...(Values)> format, const Values&... values) {
    shell::print(fill(format.text, std::initializer_list<value>{values...}));
}

}
