#include "shell/util.h"
#include "shell/tcl.h"
#include <charconv>
#include <cstdlib>

namespace {

bool current_begins(Tcl_Interp* interp, const char* entry, std::string_view prefix) {
    return shell::get(interp, "::current", entry).starts_with(prefix);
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

int str_to_u64(std::string_view text, int base, uint64_t* value) {
    while (!text.empty() && std::isspace(static_cast<unsigned char>(text[0]))) text.remove_prefix(1);
    bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);

    bool prefixed = text.starts_with("0x") || text.starts_with("0X");
    if (base == 0) base = prefixed ? 16 : 10;
    if (base != 10 && base != 16) return 1;
    if (base == 16 && prefixed) text.remove_prefix(2);
    if (base == 16 && text.size() > 16) return 1;

    uint64_t number;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc() || end != text.data() + text.size()) return 1;
    *value = negative ? -number : number;
    return 0;
}

int obj_to_u64(Tcl_Obj* object, uint64_t* value) { return object ? str_to_u64(shell::view(object), 0, value) : 1; }

Tcl_Obj* build_u64_hex_list(uint64_t value) {
    Tcl_Obj* halves[] = {shell::hex(value & 0xffffffff), shell::hex(value >> 32)};
    return Tcl_NewListObj(2, halves);
}

std::vector<uint32_t> parse_num_list(const char* text, char separator, size_t most) {
    std::vector<uint32_t> numbers;
    while (numbers.size() < most) {
        while (*text == separator) text++;
        char* end;
        unsigned long number = std::strtoul(text, &end, 0);
        if (end == text) break;
        numbers.push_back(static_cast<uint32_t>(number));
        text = end;
        if (*text != separator) break;
    }
    return numbers;
}
