#include "shell/util.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <cctype>
#include <charconv>
#include <climits>
#include <cstdlib>

namespace {

// Returns the number, or -1 if the text isn't a number.
int decimal(std::string_view text) {
    uint32_t number;
    return formats::decimal_number(text, number) && number <= INT_MAX ? static_cast<int>(number) : -1;
}

}

std::time_t time_of_day() {
    Tcl_Time now;
    Tcl_GetTime(&now);
    return now.sec;
}

int str_to_u64(std::string_view text, int base, uint64_t* value) {
    while (!text.empty() && std::isspace(static_cast<unsigned char>(text[0]))) text.remove_prefix(1);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);

    const bool prefixed = text.starts_with("0x") || text.starts_with("0X");
    if (base == 0) base = prefixed ? 16 : 10;
    if (base != 10 && base != 16) return 1;
    if (base == 16 && prefixed) text.remove_prefix(2);
    if (base == 16 && text.size() > 16) return 1;

    uint64_t number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc() || end != text.data() + text.size()) return 1;
    *value = negative ? -number : number;
    return 0;
}

int obj_to_u64(Tcl_Obj* object, uint64_t* value) { return object ? str_to_u64(shell::view(object), 0, value) : 1; }

Tcl_Obj* build_u64_hex_list(uint64_t value) {
    Tcl_Obj* const halves[] = {shell::hex(value & 0xffffffff), shell::hex(value >> 32)};
    return Tcl_NewListObj(2, halves);
}

std::vector<uint32_t> parse_num_list(const char* text, char separator, size_t most) {
    std::vector<uint32_t> numbers;
    while (numbers.size() < most) {
        while (*text == separator) ++text;
        char* end;
        const unsigned long number = std::strtoul(text, &end, 0);
        if (end == text || number > UINT32_MAX) break;
        numbers.push_back(static_cast<uint32_t>(number));
        text = end;
        if (*text != separator) break;
    }
    return numbers;
}

int find_str_in_table(std::span<const std::string_view> table, std::string_view key, int* number) {
    for (size_t i = 0; i < table.size(); ++i) {
        if (number ? !key.starts_with(table[i]) : key != table[i]) continue;
        if (number) *number = decimal(key.substr(table[i].size()));
        return static_cast<int>(i);
    }
    return -1;
}

uint64_t scale_by_1000(uint64_t value, const char*& unit) {
    const bool large = value >= 1'000'000;
    unit = large ? "K" : "";
    return large ? value / 1000 : value;
}

bool ranges_overlap(uint64_t start1, uint64_t length1, uint64_t start2, uint64_t length2) {
    return start1 < start2 ? start2 - start1 < length1 && length2 > 0 : start1 - start2 < length2 && length1 > 0;
}
