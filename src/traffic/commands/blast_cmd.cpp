// The command blast: starts and ends the burst mode of the selected device, and counts its frames.
#include "device/current.h"
#include "device/device.h"
#include "formats/text.h"
#include "shell/words.h"
#include "traffic/commands/commands.h"
#include "traffic/state.h"

namespace {

using shell::args;

int finish(Tcl_Interp* interp, const char* fault) { return fault ? shell::fail(interp, fault) : TCL_OK; }

int start(Tcl_Interp* interp, args words) {
    constexpr uint32_t least = 64, most = 9600, most_frames = 500, most_delay = 1000000;
    uint32_t shortest, longest;
    lm_blast_t wanted;
    if (!shell::number(interp, words[0], shortest, least, most) ||
        !shell::number(interp, words[words.size() > 1 ? 1 : 0], longest, shortest, most) ||
        (words.size() > 2 && !shell::number(interp, words[2], wanted.frames, 0, most_frames)) ||
        (words.size() > 3 && !shell::number(interp, words[3], wanted.delay, 0, most_delay)))
        return TCL_ERROR;

    wanted.min = shortest - formats::header::crc;
    wanted.max = longest - formats::header::crc;
    return finish(interp, traffic::start_burst(*device::selected(), std::move(wanted)));
}

int stop(Tcl_Interp* interp, args) { return finish(interp, traffic::stop_burst(*device::selected())); }

int count(Tcl_Interp* interp, args) {
    const lm_blast_t& blast = traffic::state_of(*device::selected()).blast;
    return shell::answer(interp, format("%lu %lu %lu %lu", blast.sent.packets, blast.sent.bytes, blast.received.packets,
                                        blast.received.bytes));
}

// clang-format off
constexpr shell::option options[] = {
    {"start", start, 1, 4, "blast start length [longest [frames [delay]]]"},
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
