#include "shell/display.h"
#include "host/host.h"
#include "shell/print.h"
#include <algorithm>
#include <functional>
#include <utility>

namespace {

constexpr uint32_t bytes_per_line = 16;
constexpr uint8_t default_colour = 255;

uint8_t shown_colour = default_colour;

struct layout {
    uint32_t per_line;
    uint32_t step;       // How much the address column counts on for each value: 1, or 4 for 32-bit values.
    const char* missing; // printed in place of each value before the first one
    const char* run;     // printed in place of the address, for lines that were left out
};

constexpr layout words_layout = {8, 1, ".... ", "..."};
constexpr layout dwords_layout = {8, 4, "........ ", "......."};
constexpr layout qwords_layout = {4, 1, "........ ........ ", "......."};

// Adds the value number I to the text. Returns whether this value is COLLAPSE: lines that contain only this value may
// be left out.
using add_value = std::function<bool(std::string& text, size_t i)>;

void add_hex(std::string& text, uint64_t value, int digits) {
    for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4) text += "0123456789abcdef"[value >> shift & 0xF];
}

// If an address is longer than seven digits, its upper digits are printed once, on a line of their own.
bool is_wide(uint32_t address) { return address >> 28 != 0; }

void add_label(std::string& text, bool wide, uint32_t start, uint32_t line_size) {
    if (wide) {
        text += '+';
        add_hex(text, start & 0xFFFFFE, 6);
    } else {
        add_hex(text, (start & 0x0FFFFFFF) / line_size * line_size, 7);
    }
    text += ':';
}

std::string dump(const layout& layout, size_t count, uint32_t address, std::optional<uint32_t> collapse,
                 const add_value& add) {
    if (count == 0) return "\n";

    const uint32_t line_size = layout.per_line * layout.step;
    std::string text = is_wide(address) ? format("%08x:\n", address & 0xFF000000) : "";
    bool in_run = false;
    for (size_t i = 0; i < count;) {
        const uint32_t start = address + static_cast<uint32_t>(i) * layout.step;
        const uint32_t missing = start % line_size / layout.step; // only the first line can begin with missing values
        const size_t end = std::min(count, i + layout.per_line - missing);

        std::string values;
        bool collapses = true;
        for (; i < end; ++i) {
            if (!values.empty()) values += ' ';
            collapses &= add(values, i);
        }

        if (!collapses) {
            add_label(text, is_wide(address), start, line_size);
            for (uint32_t filler = 0; filler < missing; ++filler) text += layout.missing;
            text += values + '\n';
        } else if (!in_run) {
            text += format("%s:*** 0x%08x... ***\n", layout.run, *collapse);
        }
        in_run = collapses;
    }
    return text;
}

}

std::string disp_8bit_array(std::span<const uint8_t> bytes, uint64_t address) {
    std::string text;
    auto missing = static_cast<uint32_t>(address % bytes_per_line); // only the first line can begin with missing bytes

    for (uint64_t line = address - missing; !bytes.empty(); line += bytes_per_line, missing = 0) {
        const auto shown = bytes.first(std::min<size_t>(bytes.size(), bytes_per_line - missing));
        bytes = bytes.subspan(shown.size());

        add_hex(text, line & 0xFFFFFFFF, 8);
        text += ':';
        for (uint32_t i = 0; i < bytes_per_line; ++i) {
            if (i % 4 == 0) text += ' ';
            if (i < missing) {
                text += ".. ";
            } else if (i - missing < shown.size()) {
                add_hex(text, shown[i - missing], 2);
                text += ' ';
            } else {
                text += "   ";
            }
        }

        text.append(1 + missing, ' ');
        for (const uint8_t byte : shown) text += byte >= 0x20 && byte <= 0x7E ? static_cast<char>(byte) : '.';
        text += '\n';
    }
    return text;
}

std::string disp_16bit_array(std::span<const uint16_t> words, uint64_t address, std::optional<uint32_t> collapse) {
    return dump(words_layout, words.size(), static_cast<uint32_t>(address), collapse, [&](std::string& text, size_t i) {
        add_hex(text, words[i], 4);
        return words[i] == collapse;
    });
}

std::string disp_32bit_array(std::span<const uint32_t> dwords, uint64_t address, std::optional<uint32_t> collapse) {
    const auto start = static_cast<uint32_t>(address) & ~3u;
    return dump(dwords_layout, dwords.size(), start, collapse, [&](std::string& text, size_t i) {
        add_hex(text, dwords[i], 8);
        return dwords[i] == collapse;
    });
}

std::string disp_64bit_array(std::span<const uint64_t> qwords, uint64_t address, std::optional<uint32_t> collapse) {
    const auto start = static_cast<uint32_t>(address);
    return dump(qwords_layout, qwords.size(), start, collapse, [&](std::string& text, size_t i) {
        const auto low = static_cast<uint32_t>(qwords[i]), high = static_cast<uint32_t>(qwords[i] >> 32);
        add_hex(text, low, 8);
        text += '-';
        add_hex(text, high, 8);
        return low == collapse && high == collapse;
    });
}

void dg_os_set_color(uint8_t colour) {
    constexpr uint8_t red = 4;

    if (std::exchange(shown_colour, colour) == colour) return;
    host::current().console.colour(colour == colour::error ? red : colour);
}

void dg_os_reset_color() {
    if (std::exchange(shown_colour, default_colour) != default_colour) host::current().console.colour(-1);
}
