// blast: the selected function's burst mode.
#include "device/device.h"
#include "formats/text.h"
#include "shell/util.h"
#include "shell/words.h"
#include "traffic/commands/commands.h"
#include "traffic/state.h"

namespace {

using shell::args;

int finish(Tcl_Interp* interp, const char* fault) { return fault ? shell::fail(interp, fault) : TCL_OK; }

int start(Tcl_Interp* interp, args words) {
    uint32_t shortest, longest;
    if (!shell::number(interp, words.front(), shortest, traffic::shortest_burst, traffic::longest_burst) ||
        !shell::number(interp, words.back(), longest, shortest, traffic::longest_burst))
        return TCL_ERROR;
    return finish(interp, traffic::start_burst(*device::selected(), shortest, longest));
}

int stop(Tcl_Interp* interp, args) { return finish(interp, traffic::stop_burst(*device::selected())); }

int count(Tcl_Interp* interp, args) {
    const lm_blast_t& blast = traffic::state_of(*device::selected()).blast;
    return shell::answer(interp, format("%u %lu %u %lu", blast.sent.packets, blast.sent.bytes, blast.received.packets,
                                        blast.received.bytes));
}

// clang-format off
constexpr shell::option options[] = {
    {"start", start, 1, 2, "blast start length [longest]"},
    {"stop",  stop,  0, 0, "blast stop"},
    {"count", count, 0, 0, "blast count"},
    {},
};
// clang-format on

}

int tcl_al_blast_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    if (!device::selected()) return shell::fail(interp, "No device is selected");
    return shell::dispatch(interp, shell::arguments(argc, argv), options, "blast start|stop|count");
}
