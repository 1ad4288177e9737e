// The command `bits`: returns a mask in which the bits at the given positions are set, or clear.
#include "device/commands.h"
#include "shell/words.h"
#include <vector>

namespace {

constexpr size_t most_positions = 31;
constexpr const char* actions[] = {"clear", "set", nullptr};

// Adds the bit positions in WORD. Of a single number only the low five bits are used, but in a list each number must be
// from 0 to 31.
int add_positions(Tcl_Interp* interp, Tcl_Obj* word, std::vector<uint8_t>& positions) {
    shell::args numbers;
    if (!shell::elements(interp, word, numbers)) return TCL_ERROR;
    if (numbers.empty()) return shell::fail(interp, "expected a bit position but got \"\"");

    for (Tcl_Obj* const number : numbers) {
        uint32_t position;
        if (!shell::number(interp, number, position)) return TCL_ERROR;
        if (numbers.size() > 1 && position > 31) return shell::fail(interp, " args must be within 0 to 31");
        if (positions.size() == most_positions) return shell::fail(interp, " too many numbers");
        positions.push_back(static_cast<uint8_t>(position & 31));
    }
    return TCL_OK;
}

uint32_t bit_list_set_mask(std::span<const uint8_t> positions) {
    uint32_t mask = 0;
    for (const uint8_t position : positions) mask |= 1u << position;
    return mask;
}

}

int tcl_al_bits_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 3) return shell::fail_args(interp, "bits <clear|set> [pos]+");

    int set;
    if (Tcl_GetIndexFromObj(interp, argv[1], actions, "option", TCL_EXACT, &set) != TCL_OK) return TCL_ERROR;

    std::vector<uint8_t> positions;
    for (Tcl_Obj* const word : std::span(argv + 2, argv + argc)) {
        if (add_positions(interp, word, positions) != TCL_OK) return TCL_ERROR;
    }
    const uint32_t mask = bit_list_set_mask(positions);
    return shell::answer(interp, shell::hex(set ? mask : ~mask));
}
