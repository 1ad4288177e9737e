// printf for formats that stand in tables, where the compiler can't check them: no format can read a wrong argument.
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

// Knows %d %i %u %x %X %c %s with flags, width and precision; a number has 32 bits unless there is an l. A text shows
// as itself under any of them, a number under %s in decimal, and a missing value as "?".
std::string fill(std::string_view format, std::span<const value> values);
std::string fill(std::string_view format, std::initializer_list<value> values);

// The name at INDEX, or the number where the firmware went past the table.
std::string name_at(std::span<const char* const> names, uint32_t index);

// A text of the firmware: up to its NUL, or all of it when it has none.
std::string text_of(std::span<const uint8_t> bytes);

}
