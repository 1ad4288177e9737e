#include "formats/line_files.h"
#include <algorithm>
#include <span>

using formats::contains;

namespace {

constexpr std::string_view digits = "0123456789";

bool is_control(char c) { return static_cast<unsigned char>(c) < ' '; }

bool all_in(std::string_view text, std::string_view allowed) { return text.find_first_not_of(allowed) == text.npos; }

std::string check_case(const std::string& text) {
    const std::string upper = str_to_upper(text);
    return upper == text ? "" : format("Not upper case: %s vs. %s\n", text.c_str(), upper.c_str());
}

// Removes the first word from LINE, and returns it.
std::string next_word(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    const std::string word(line.substr(0, line.find(' ')));
    line.remove_prefix(word.size());
    return word;
}

std::string value_in(std::string_view line, std::string_view keyword, std::string& messages) {
    constexpr size_t longest_line = 79;
    const bool too_long = line.size() > longest_line;
    line = line.substr(0, longest_line);
    const std::string name = next_word(line), sign = next_word(line), value = next_word(line);

    if (!name.starts_with(keyword)) {
        messages += format("Invalid keyword found: %s.\nValid Format: \"%s = XXXXXXXX\"\n",
                           formats::printable(name).c_str(), std::string(keyword).c_str());
    } else if (!sign.starts_with('=')) {
        messages += format("Invalid format, missing '=', token found: %s.\nPut a blank before and after the '='.\n",
                           formats::printable(sign).c_str());
    } else if (value.empty()) {
        messages += "Invalid format, missing SN/VB value.\n";
    } else if ((too_long && line.empty()) || formats::printable(value) != value) {
        messages += "Invalid format, the SN/VB value is too long or contains a control character.\n";
    } else {
        return value;
    }
    return {};
}

// Returns whether LINE contains this device's name, such as "dev1". The longer name "dev10" belongs to another device.
bool names_device(std::string_view line, const std::string& name) {
    for (size_t at = line.find(name); at != line.npos; at = line.find(name, at + 1)) {
        if (line.substr(at + name.size(), 1).find_first_of(digits) == line.npos) return true;
    }
    return false;
}

struct mark {
    std::string_view word, meaning;
};
constexpr mark speeds[] = {{"GEN1", "2.5"}, {"GEN2", "5.0"}, {"GEN3", "8.0"}, {"GEN4", "16.0"}};
constexpr mark widths[] = {{"x16", "PCIE-16"}, {"x8", "PCIE-8"}, {"x4", "PCIE-4"}, {"x2", "PCIE-2"}, {"x1", "PCIE-1"}};

void take_first(std::string_view line, std::span<const mark> marks, std::string_view& meaning) {
    const auto found = std::ranges::find_if(marks, [&](const mark& m) { return contains(line, m.word); });
    if (found != marks.end()) meaning = found->meaning;
}

}

// Returns the words of a text. Tabs and all kinds of line ends separate words, as blanks do.
std::vector<std::string> parse_text_file_args(std::string_view text) {
    std::string plain(text);
    std::ranges::replace_if(plain, is_control, ' ');
    std::vector<std::string> words;
    std::string_view left = plain;
    for (std::string word = next_word(left); !word.empty(); word = next_word(left)) words.push_back(word);
    return words;
}

std::string batch_read_keyword_file(std::string_view text, std::string_view keyword, unsigned& comments,
                                    std::string& messages) {
    comments = 0;
    for (std::string_view line : formats::split(text, '\n')) {
        while (!line.empty() && is_control(line.back())) line.remove_suffix(1);
        if (line.starts_with('#')) {
            ++comments;
        } else if (!all_in(line, " ")) {
            return value_in(line, keyword, messages);
        }
    }
    messages += "Invalid format, missing SN/VB value.\n";
    return {};
}

std::string sn_check_fmt1(const std::string& text) {
    if (text.size() != 10) return format("len=%zu (!=10)\n", text.size());
    if (std::string complaint = check_case(text); !complaint.empty()) return complaint;

    const bool right = all_in(text.substr(3, 3), digits) && all_in(text.substr(6), "0123456789BCDFGHJKLMNPQRSTVWXYZ");
    return right ? "" : format("serial_no=%s \n", text.c_str());
}

std::string sn_check_fmt2(const std::string& text) {
    constexpr std::string_view mistakable = "IOQU";
    if (text.size() != 23) return format("sn_len=%zu (!=23)\n", text.size());
    if (std::string complaint = check_case(text); !complaint.empty()) return complaint;
    if (!text.starts_with("8S")) return format("Not start with 8S: %s\n", text.c_str());

    const char year = text[16], month = text[17], day = text[18];
    if (!all_in({&year, 1}, digits)) return format("Y (17th) code not digit: %c\n", year);
    if (!all_in({&month, 1}, "123456789ABC")) return format("Incorrect month (18th) code: %c\n", month);
    if (all_in({&day, 1}, mistakable)) return format("Incorrect date (19th) code: %c\n", day);
    if (text.find_first_of(mistakable, 19) == text.npos) return {};
    return format("serial number has invalid chars (I, O, Q, U): %s\n", text.c_str() + 19);
}

std::string sn_check_fmt3(const std::string& text) {
    constexpr size_t length = 18;
    constexpr const char* prefixes[] = {"433551F", "433551B"};
    if (text.size() > length) return format("NULL char expected at %zu-th char: (sn_len=%zu)\n", length, text.size());
    if (text.size() < length) return format("Incorrect length: sn_len=%zu (!=%zu)\n", text.size(), length);
    if (std::string complaint = check_case(text); !complaint.empty()) return complaint;

    if (!text.starts_with(prefixes[0]) && !text.starts_with(prefixes[1]))
        return format("Not start with %s or %s: %s\n", prefixes[0], prefixes[1], text.c_str());
    if (text.substr(12, 2) != "00")
        return format("Must be '00' after date code at %d-th character: %s\n", 13, text.c_str());
    return text[7] == '+' ? "" : format("Incorrect %d-th character '%c' (!= '+')\n", 8, text[7]);
}

std::string sn_check_fmt4(const std::string& text) {
    constexpr size_t shortest = 16, longest = 18;
    if (text.size() >= shortest && text.size() <= longest) return check_case(text);
    return format("Incorrect length: sn_len=%zu (max len=%zu, min len=%zu)\n", text.size(), longest, shortest);
}

std::string_view formats::without_comment(std::string_view line) { return line.substr(0, line.find('#')); }

formats::device_lines formats::lines_of_device(std::string_view text, uint32_t number) {
    const std::string name = format("dev%u", number);
    device_lines lines = split(text, '\n');
    // Only a line with a = counts. The = can be in the comment: "dev1 GEN3 x8 # cfw= 1. 1. 0. 0" still has a link.
    std::erase_if(lines, [](std::string_view line) { return !contains(line, "="); });
    for (std::string_view& line : lines) line = without_comment(line);
    std::erase_if(lines, [&](std::string_view line) { return !names_device(line, name); });
    return lines;
}

bool formats::begins_with_value(std::string_view rest_of_line, std::string_view value) {
    const std::string_view rest = trimmed(rest_of_line), wanted = trimmed(value);
    return rest.starts_with(wanted) && all_in(rest.substr(wanted.size(), 1), " \t\r,;");
}

formats::pcie_link readdev_get_pcie(const formats::device_lines& lines) {
    formats::pcie_link link;
    for (const std::string_view line : lines) {
        take_first(line, speeds, link.speed);
        take_first(line, widths, link.width);
    }
    return link;
}

std::optional<std::string_view> readdev_get_value(const formats::device_lines& lines, std::string_view key) {
    const std::string start = std::string(key) + "=";
    for (const std::string_view line : lines) {
        if (contains(line, start)) return formats::trimmed(line.substr(line.find(start) + start.size()));
    }
    return std::nullopt;
}

std::optional<std::string_view> readdev_get_board(const formats::device_lines& lines) {
    return readdev_get_value(lines, "BOARD");
}
