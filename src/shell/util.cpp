#include "shell/util.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <cctype>
#include <charconv>
#include <climits>
#include <cstdlib>

namespace {

bool current_begins(Tcl_Interp* interp, const char* entry, std::string_view prefix) {
    return shell::get(interp, "::current", entry).starts_with(prefix);
}

// UNKNOWN for what is unset or no integer.
int integer(Tcl_Interp* interp, const char* array, const char* entry, int unknown = 0) {
    int value = unknown;
    Tcl_Obj* const object = Tcl_GetVar2Ex(interp, array, entry, TCL_GLOBAL_ONLY);
    return object && Tcl_GetIntFromObj(nullptr, object, &value) == TCL_OK ? value : unknown;
}

// -1 unless the whole text is a number.
int decimal(std::string_view text) {
    uint32_t number;
    return formats::decimal_number(text, number) && number <= INT_MAX ? static_cast<int>(number) : -1;
}

}

bool is_chip_nimbra_a(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "NJ_A"); }
bool is_chip_nimbra_b(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "NJB"); }
bool is_chip_nimbra(Tcl_Interp* interp) { return is_chip_nimbra_a(interp) || is_chip_nimbra_b(interp); }
bool is_chip_skarrow(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "KQ_"); }
bool is_chip_skarrow2(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "KQ2"); }
bool is_chip_nimbra_or_skarrow(Tcl_Interp* interp) { return is_chip_nimbra(interp) || is_chip_skarrow(interp); }
bool is_chip_tavik(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "TQ_"); }
bool is_chip_quillet(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "QJ_"); }
bool is_chip_fpga(Tcl_Interp* interp) { return current_begins(interp, "CHIP_BUILD", "FPGA"); }
bool is_chip_rev_b(Tcl_Interp* interp) { return current_begins(interp, "CHIP_REV", "B"); }

bool cmd_has_full_access(Tcl_Interp* interp) {
    const bool full = shell::get(interp, "::sys", "OS_DRV") != "1";
    msg_printf(no_colour, print_inform, "Has full access? %d\n", full);
    if (!full) shell::fail(interp, "Error: Device used by OS driver. Command disabled.");
    return full;
}

uint32_t current_number(Tcl_Interp* interp, const char* entry) {
    return static_cast<uint32_t>(std::strtoul(shell::get(interp, "::current", entry).c_str(), nullptr, 0));
}

std::time_t time_of_day() {
    Tcl_Time now;
    Tcl_GetTime(&now);
    return now.sec;
}

bool is_first_port_func(Tcl_Interp* interp) {
    return integer(interp, "::current", "FUNC", -1) == 0 && integer(interp, "::current", "PORT_ID", -1) == 0;
}

int get_port_max(Tcl_Interp* interp) { return integer(interp, "::current", "PORT_MAX"); }

bool can_skip_chip_reset(Tcl_Interp* interp) {
    return integer(interp, "::sys", "NO_CHIP_RESET") != 0 && integer(interp, "::sys", "SYSOP") != 0;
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
