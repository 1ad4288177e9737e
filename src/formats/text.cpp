#include "formats/text.h"
#include <algorithm>
#include <charconv>
#include <cstdio>

std::string format_list(const char* format, va_list arguments) {
    char line[256]; // nearly every text fits, and is formatted once
    va_list again;
    va_copy(again, arguments);
    const auto length = static_cast<size_t>(std::max(std::vsnprintf(line, sizeof line, format, arguments), 0));
    std::string text(line, std::min(length, sizeof line - 1));
    if (text.size() < length) {
        text.resize(length);
        std::vsnprintf(text.data(), length + 1, format, again);
    }
    va_end(again);
    return text;
}

std::string format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = format_list(format, arguments);
    va_end(arguments);
    return text;
}

std::string str_to_upper(std::string_view text) {
    std::string upper(text);
    for (char& letter : upper) {
        if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
    }
    return upper;
}

namespace formats {

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    while (!text.empty()) {
        pieces.push_back(text.substr(0, text.find(separator)));
        text.remove_prefix(std::min(text.size(), pieces.back().size() + 1));
    }
    return pieces;
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(blanks)));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

std::string_view up_to_nul(std::string_view text) { return text.substr(0, text.find('\0')); }

std::string printable(std::string_view text) {
    std::string shown(up_to_nul(text));
    for (char before = 0; char& c : shown) {
        const auto code = static_cast<uint8_t>(c);
        const bool is_in_utf8 = before == '\xC2' && code < 0xA0; // those from 0x80 on
        before = c;
        if (code < ' ' || code == 0x7F || is_in_utf8) c = '.';
    }
    return shown;
}

bool number_in_base(std::string_view digits, int base, uint32_t& value) {
    const char* const end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, value, base);
    return error == std::errc{} && stop == end;
}

bool hex_number(std::string_view text, uint32_t& value) {
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    return number_in_base(text, 16, value);
}

bool hex_bytes(std::string_view text, std::string& bytes) {
    bytes.clear();
    for (const std::string_view word : split(text, ' ')) {
        if (word.empty()) continue;
        uint32_t value;
        if (!hex_number(word, value) || value > 0xFF) return false;
        bytes.push_back(static_cast<char>(value));
    }
    return true;
}

std::string hex_text(std::string_view bytes, const char* separator) {
    std::string text;
    for (const char byte : bytes) text += format("%s%02X", text.empty() ? "" : separator, static_cast<uint8_t>(byte));
    return text;
}

std::string dotted_bytes(uint32_t number) {
    return format("%u.%u.%u.%u", number >> 24, number >> 16 & 0xFF, number >> 8 & 0xFF, number & 0xFF);
}

}
