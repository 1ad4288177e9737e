// Formats text like printf, for formats that come from tables, where the compiler can't check them. Each value knows
// whether it is a number or a text, so a wrong format can't make the program read wrong memory.
#pragma once
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace debug {

struct value : std::variant<uint64_t, std::string> {
    value(std::integral auto number) : variant(static_cast<uint64_t>(number)) {}
    value(std::string text) : variant(std::move(text)) {}
    value(std::string_view text) : variant(std::string(text)) {}
    value(const char* text) : variant(std::string(text)) {}
};

// Replaces each conversion in FORMAT by the next of VALUES. The conversions are %d %i %u %x %X %c %s, with flags, width
// and precision. Numbers are cut to 32 bits, unless the conversion has an l, as %lx has. A text is inserted as text
// under every conversion, and %s prints a number in decimal. A missing value is printed as "?".
std::string fill(std::string_view format, std::span<const value> values);
std::string fill(std::string_view format, std::initializer_list<value> values);

// Returns the name at INDEX, or INDEX in decimal if the table has no name there.
std::string name_at(std::span<const char* const> names, uint32_t index);

// Returns a text that the firmware has stored, up to its terminating NUL if there is one. Control characters are
// replaced by dots.
std::string text_of(std::span<const uint8_t> bytes);

}
