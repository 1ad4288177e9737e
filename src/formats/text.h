// Formats, splits and converts texts.
#pragma once
#include <cstdarg>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Return the text that printf would print with these arguments. The text can have any length.
std::string format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string format_list(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

std::string str_to_upper(std::string_view text); // ASCII letters only

namespace formats {

std::vector<std::string_view> split(std::string_view text, char separator); // an empty piece at the end is left out
// Returns TEXT without the blanks, tabs and line ends at its beginning and end.
std::string_view trimmed(std::string_view text);
std::string_view up_to_nul(std::string_view text);
// Returns a text from a board or a package in a form that is safe to print. The text ends at its first NUL, and each
// control character becomes a dot. Otherwise a faulty board could move the cursor, or print lines that look like the
// tool's own.
std::string printable(std::string_view text);
inline bool same_letters(std::string_view a, std::string_view b) {
    return a.size() == b.size() && str_to_upper(a) == str_to_upper(b);
}

inline bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Reads a number without a sign. Returns false if DIGITS contains anything else.
bool number_in_base(std::string_view digits, int base, uint32_t& value);
inline bool decimal_number(std::string_view text, uint32_t& value) { return number_in_base(text, 10, value); }
// Reads a hexadecimal number, with or without "0x". Returns false if TEXT contains anything else.
bool hex_number(std::string_view text, uint32_t& value);
bool hex_bytes(std::string_view text, std::string& bytes); // reads a text such as "01 ff"
std::string hex_text(std::string_view bytes, const char* separator = "");
std::string dotted_bytes(uint32_t number); // "1.2.3.4" for a version or an IPv4 address; the highest byte comes first

}
