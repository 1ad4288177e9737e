#include "debug/format.h"
#include "formats/bytes.h"
#include "formats/text.h"
#include <algorithm>
#include <cstdio>

namespace debug {
namespace {

// A conversion such as "%-11lx", taken apart. Here SHAPE is "%-11", WIDE is true because of the l, and LETTER is 'x'.
struct conversion {
    std::string shape;
    bool wide = false;
    char letter = 's';
};

// Removes the first conversion from FORMAT, and returns it. FORMAT must begin with its '%'.
conversion take_conversion(std::string_view& format) {
    const size_t length = std::min(format.find_first_not_of("-+ #0123456789.", 1), format.size());
    const size_t letter = std::min(format.find_first_not_of("lh", length), format.size());
    conversion taken{std::string(format.substr(0, length)), format.substr(length).starts_with('l')};
    if (letter < format.size()) taken.letter = format[letter];
    format.remove_prefix(std::min(letter + 1, format.size()));
    return taken;
}

void append(std::string& text, const std::string& format, auto argument) {
    char cell[64]; // almost every text fits, so it is formatted only once
    const auto length = static_cast<size_t>(std::max(std::snprintf(cell, sizeof cell, format.c_str(), argument), 0));
    if (length < sizeof cell) {
        text.append(cell, length);
    } else {
        text.resize(text.size() + length);
        std::snprintf(&text[text.size() - length], length + 1, format.c_str(), argument);
    }
}

void append_number(std::string& text, const conversion& asked, uint64_t number) {
    const unsigned long long as_unsigned = asked.wide ? number : static_cast<uint32_t>(number);
    const long long as_signed = asked.wide ? static_cast<int64_t>(number) : static_cast<int32_t>(number);
    switch (asked.letter) {
    case 'c': return append(text, asked.shape + 'c', static_cast<uint8_t>(number));
    case 'd':
    case 'i': return append(text, asked.shape + "lld", as_signed);
    case 'x':
    case 'X': return append(text, asked.shape + "ll" + asked.letter, as_unsigned);
    default: return append(text, asked.shape + "llu", as_unsigned);
    }
}

}

std::string fill(std::string_view format, std::span<const value> values) {
    std::string text;
    for (size_t used = 0;;) {
        const size_t plain = format.find('%');
        text += format.substr(0, plain);
        if (plain == format.npos) return text;

        format.remove_prefix(plain);
        const conversion asked = take_conversion(format);
        if (asked.letter == '%') {
            text += '%';
        } else if (used == values.size()) {
            text += '?';
        } else if (const value& next = values[used++]; const auto* words = std::get_if<std::string>(&next)) {
            append(text, asked.shape + 's', words->c_str());
        } else {
            append_number(text, asked, std::get<uint64_t>(next));
        }
    }
}

std::string fill(std::string_view format, std::initializer_list<value> values) {
    return fill(format, std::span(values.begin(), values.size()));
}

std::string name_at(std::span<const char* const> names, uint32_t index) {
    return index < names.size() && names[index] ? names[index] : std::to_string(index);
}

std::string text_of(std::span<const uint8_t> bytes) { return formats::printable(formats::text_in(bytes)); }

}
