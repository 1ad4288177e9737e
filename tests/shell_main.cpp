// The program in which the *.test files run. It is the bench shell, or the production tool if it gets options. After
// `load {} Board`, it has the command `board`, which works on the simulated adapter during a test. If the computer has
// several boards, `board N ...` works on the Nth board, and without N on the first one.
//   board fail FAULT...          switches on faults, which are named as in TDWX_BOARD
//   board repair                 switches off all faults
//   board requests               returns how many requests the firmware has received
//   board held                   returns "memory BLOCKS ids COUNT": how many blocks of the computer's memory and how
//                                many ids of the firmware are in use
//   board acting ADDRESS COUNT   returns which of COUNT registers, from ADDRESS on, do more than store a value
//   board set ADDRESS VALUE      sets what a register shows from now on, even if nobody can write to this register
#include "adapter/chip.h"
#include "formats/text.h"
#include "linux/computer.h"
#include "shell/words.h"
#include "tool/tool.h"

namespace {

platform::Computer* simulation = nullptr;

int switch_on(Tcl_Interp* interp, adapter::Board& board, shell::args faults) {
    for (Tcl_Obj* const fault : faults) {
        const std::string word(shell::view(fault));
        if (!board.fail(word)) return shell::fail(interp, "There is no fault \"" + word + "\".");
    }
    return TCL_OK;
}

std::string held(const adapter::Board& board) {
    return "memory " + std::to_string(simulation->memory.blocks_taken()) + " ids " + std::to_string(board.ids_taken());
}

int acting(Tcl_Interp* interp, adapter::Board& board, Tcl_Obj* first, Tcl_Obj* count) {
    uint32_t address, words;
    if (!shell::number(interp, first, address) || !shell::number(interp, count, words)) return TCL_ERROR;

    Tcl_Obj* const found = Tcl_NewListObj(0, nullptr);
    for (; words-- > 0; address += 4) {
        if (board.inside().registers.is_claimed(address)) Tcl_ListObjAppendElement(nullptr, found, shell::hex(address));
    }
    return shell::answer(interp, found);
}

int set_register(Tcl_Interp* interp, adapter::Board& board, Tcl_Obj* where, Tcl_Obj* what) {
    uint32_t address, value;
    if (!shell::number(interp, where, address) || !shell::number(interp, what, value)) return TCL_ERROR;

    adapter::Bus& registers = board.inside().registers;
    if (registers.is_claimed(address)) {
        registers.write(address, value);
    } else {
        registers.stored(address) = value;
    }
    return TCL_OK;
}

int board_command(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const objects[]) {
    shell::args words = shell::arguments(count, objects);
    uint32_t number = 1;
    if (words.size() > 1 && formats::decimal_number(shell::view(words[0]), number)) words = words.subspan(1);
    if (number == 0 || number > simulation->slots.boards.size()) return shell::fail(interp, "There is no such board.");

    adapter::Board& board = simulation->slots.boards[number - 1];
    const std::string_view option = words.empty() ? "" : shell::view(words[0]);
    if (option == "fail" && words.size() > 1) return switch_on(interp, board, words.subspan(1));
    if (option == "acting" && words.size() == 3) return acting(interp, board, words[1], words[2]);
    if (option == "set" && words.size() == 3) return set_register(interp, board, words[1], words[2]);

    if (option == "repair" && words.size() == 1) {
        board.repair();
    } else if (option == "requests" && words.size() == 1) {
        Tcl_SetObjResult(interp, shell::text(std::to_string(board.requests())));
    } else if (option == "held" && words.size() == 1) {
        Tcl_SetObjResult(interp, shell::text(held(board)));
    } else {
        return shell::fail_args(interp, "board ?number? fail word ... | repair | requests | held");
    }
    return TCL_OK;
}

int add_board_command(Tcl_Interp* interp) {
    Tcl_CreateObjCommand(interp, "board", board_command, nullptr, nullptr);
    return TCL_OK;
}

}

int main(int count, char* words[]) {
    platform::Computer simulated;
    simulation = &simulated;
    Tcl_StaticPackage(nullptr, "Board", add_board_command, nullptr);
    const auto program = count > 1 ? tool::program::production : tool::program::bench;
    tool::run(simulated.host, program, {words, static_cast<size_t>(count)});
}
