// Selects a device for scripts, and shows the selected device in the prompt.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <tcl.h>

namespace device {

std::string name_of(uint32_t number, uint32_t vf); // "2", or "2.1" for virtual function 1 of device 2

}

void set_tcl_prompt(Tcl_Interp* interp);
// Runs the command `device NUMBER`. Returns 0, or 1 after an error message.
int do_select_device(Tcl_Interp* interp, uint32_t number);
// Splits "2" or "2.1" into the numbers of a device and of its virtual function. Returns 0, or 1 after an error message.
int split_dev_arg(std::string_view text, uint32_t* device, uint32_t* function);
// Returns the PCI segment and the bus to which the option -bus limits the tool, or device::any for each that isn't
// limited.
void get_sel_bus(Tcl_Interp* interp, uint32_t* segment, uint32_t* bus);
