// Text that parsers take apart, and what they have to tell about it.
#pragma once
#include <cstdarg>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The text that printf would print, of any length.
std::string format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string format_list(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

std::string str_to_upper(std::string_view text); // ASCII letters only

namespace formats {

std::vector<std::string_view> split(std::string_view text, char separator); // a last empty piece is left out
std::string_view trimmed(std::string_view text);                            // without blanks, tabs and line ends
std::string_view up_to_nul(std::string_view text);
// What a board or a package tells, for people: up to its NUL, and with a dot for each control character. One that moves
// the cursor or begins a line could pass for a word of the tool's own.
std::string printable(std::string_view text);
inline bool same_letters(std::string_view a, std::string_view b) {
    return a.size() == b.size() && str_to_upper(a) == str_to_upper(b);
}

inline bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

bool number_in_base(std::string_view digits, int base, uint32_t& value); // all of DIGITS, and no sign
inline bool decimal_number(std::string_view text, uint32_t& value) { return number_in_base(text, 10, value); }
bool hex_number(std::string_view text, uint32_t& value);   // all of TEXT, with or without "0x"
bool hex_bytes(std::string_view text, std::string& bytes); // "01 ff"
std::string hex_text(std::string_view bytes, const char* separator = "");
std::string dotted_bytes(uint32_t number); // "1.2.3.4", the highest first: a version, an IPv4 address

}
