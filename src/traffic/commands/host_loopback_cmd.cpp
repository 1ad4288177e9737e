// Switches host loopback on or off. While it is on, the tool sends each received packet back. The scripts set_host_lb
// and remove_host_lb call this command.
#include "device/device.h"
#include "shell/words.h"
#include "traffic/commands/commands.h"
#include "traffic/state.h"

int tcl_al_host_loopback_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const shell::args words = shell::arguments(argc, argv);
    if (words.size() != 1) return shell::fail_args(interp, "0|1");

    uint32_t on;
    if (!shell::number(interp, words[0], on, 0, 1)) return TCL_ERROR;
    lm_device* const device = device::selected();
    if (!device) return shell::fail(interp, "No device is selected");
    traffic::state_of(*device).proto.host_loopback = on != 0;
    return TCL_OK;
}
