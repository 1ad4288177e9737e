#include "formats/text.h"
#include <algorithm>
#include <charconv>
#include <cstdio>

std::string format_list(const char* format, va_list arguments) {
    char line[256]; // long enough for nearly every text, so that it is formatted only once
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

namespace {

// Returns the number of bytes of the UTF-8 character at the start of TEXT, or 0 if it is a control character. A byte
// that isn't valid UTF-8 counts as a character of its own, because the console prints it as Latin-1.
size_t visible_character(std::string_view text) {
    const auto lead = static_cast<uint8_t>(text[0]);
    if (lead < 0x80) return lead >= ' ' && lead != 0x7F;

    const size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    uint32_t code = lead & (0xFFu >> length);
    bool is_whole = lead >= 0xC0 && text.size() >= length;
    for (size_t i = 1; is_whole && i < length; ++i) {
        const auto next = static_cast<uint8_t>(text[i]);
        is_whole = (next & 0xC0) == 0x80;
        code = code << 6 | (next & 0x3F);
    }
    constexpr uint32_t least[] = {0xA0, 0x800, 0x10000}, end = 0x110000;
    return is_whole && code >= least[length - 2] && code < end ? length : lead >= 0xA0;
}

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
    std::string shown;
    for (text = up_to_nul(text); !text.empty();) {
        const size_t length = visible_character(text);
        shown += length > 0 ? text.substr(0, length) : ".";
        text.remove_prefix(std::max<size_t>(length, 1));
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
