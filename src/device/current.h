// These functions return facts about the selected device, which commands need. The facts come from the Tcl array
// ::current, which the command `device N` fills.
#pragma once
#include <cstdint>
#include <tcl.h>

bool is_chip_nimbra_a(Tcl_Interp* interp);
bool is_chip_nimbra_b(Tcl_Interp* interp);
bool is_chip_nimbra(Tcl_Interp* interp);
bool is_chip_skarrow(Tcl_Interp* interp);
bool is_chip_skarrow2(Tcl_Interp* interp);
bool is_chip_nimbra_or_skarrow(Tcl_Interp* interp);
bool is_chip_tavik(Tcl_Interp* interp);
bool is_chip_quillet(Tcl_Interp* interp);
bool is_chip_fpga(Tcl_Interp* interp);
bool is_chip_rev_b(Tcl_Interp* interp);

namespace device {

// Returns the name that ::current(CHIP_CFG) has for this chip, such as "NJB_A".
const char* configuration_name(uint32_t chip_id, uint32_t cfg_id);

}

// Returns an entry of ::current as a number, or 0 if it isn't one, such as "NONE".
uint32_t current_number(Tcl_Interp* interp, const char* entry);
bool is_first_port_func(Tcl_Interp* interp); // whether the device is function 0 and has port 0
int get_port_max(Tcl_Interp* interp);        // the number of ports of the adapter

// Whether the tool may change devices. It may not if a driver of the operating system uses one of them. Then the error
// message is the command's result.
bool cmd_has_full_access(Tcl_Interp* interp);

// Whether a test may leave out the reset of the chip: only in a series of boards (`-sysop`), and if the script variable
// ::sys(NO_CHIP_RESET) is set.
bool can_skip_chip_reset(Tcl_Interp* interp);
