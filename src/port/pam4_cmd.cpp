// The command IS_PORT_PAM4: returns whether the port's link uses PAM4. The firmware's record of the port shows this.
#include "device/access.h"
#include "device/device.h"
#include "port/bring_up.h"
#include "port/commands.h"
#include "shell/words.h"

const char tcl_al_is_port_pam4_usage[] = "Return 1 if the port's link uses PAM4, else 0\n\n"
                                         "Usage: IS_PORT_PAM4\n";

int tcl_al_is_port_pam4_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const[]) {
    if (argc != 1) return shell::fail_args(interp, "IS_PORT_PAM4");

    lm_device* const device = device::selected();
    if (!device) return shell::fail(interp, "No device is selected");
    const bool pam4 = port::is_pam4(port::firmware_link_speed(*device));
    if (!device::answers()) return shell::fail(interp, "The adapter doesn't answer");
    return shell::answer_number(interp, pam4);
}
