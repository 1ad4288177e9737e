// The tool as the command tests run it: the bench shell, or with words the production tool. `load {} Board` gives it
// one more command, which reaches behind the adapter:
//   board fail WORD...   switches faults on, as the words of TDWX_BOARD do
//   board repair         switches all off
//   board requests       how many have come to the firmware
//   board held           "memory BLOCKS ids COUNT": what the tool has taken of the host and of the firmware
//   board acting ADDRESS WORDS   those of the registers that are more than storage
#include "adapter/chip.h"
#include "adapter/simulation.h"
#include "shell/words.h"
#include "tool/tool.h"

namespace {

adapter::Simulation* simulation = nullptr;

int switch_on(Tcl_Interp* interp, std::span<Tcl_Obj* const> faults) {
    for (Tcl_Obj* const fault : faults) {
        const std::string word(shell::view(fault));
        if (!simulation->board.fail(word)) return shell::fail(interp, "There is no fault \"" + word + "\".");
    }
    return TCL_OK;
}

std::string held() {
    return "memory " + std::to_string(simulation->memory.blocks_taken()) + " ids " +
           std::to_string(simulation->board.ids_taken());
}

int acting(Tcl_Interp* interp, Tcl_Obj* first, Tcl_Obj* count) {
    uint32_t address, words;
    if (!shell::number(interp, first, address) || !shell::number(interp, count, words)) return TCL_ERROR;

    Tcl_Obj* const found = Tcl_NewListObj(0, nullptr);
    for (; words-- > 0; address += 4) {
        if (simulation->board.inside().registers.is_claimed(address))
            Tcl_ListObjAppendElement(nullptr, found, shell::hex(address));
    }
    return shell::answer(interp, found);
}

int board_command(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    const std::string_view option = count > 1 ? shell::view(words[1]) : "";
    if (option == "fail" && count > 2) return switch_on(interp, {words + 2, words + count});
    if (option == "acting" && count == 4) return acting(interp, words[2], words[3]);

    if (option == "repair" && count == 2) {
        simulation->board.repair();
    } else if (option == "requests" && count == 2) {
        Tcl_SetObjResult(interp, shell::text(std::to_string(simulation->board.requests())));
    } else if (option == "held" && count == 2) {
        Tcl_SetObjResult(interp, shell::text(held()));
    } else {
        return shell::fail_args(interp, "board fail word ... | repair | requests | held");
    }
    return TCL_OK;
}

int add_board_command(Tcl_Interp* interp) {
    Tcl_CreateObjCommand(interp, "board", board_command, nullptr, nullptr);
    return TCL_OK;
}

}

int main(int count, char* words[]) {
    adapter::Simulation simulated;
    simulation = &simulated;
    Tcl_StaticPackage(nullptr, "Board", add_board_command, nullptr);
    const auto program = count > 1 ? tool::program::production : tool::program::bench;
    tool::run(simulated.host, program, {words, static_cast<size_t>(count)});
}
