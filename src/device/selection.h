// The selected device as scripts and the prompt see it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <tcl.h>

namespace device {

std::string name_of(uint32_t number, uint32_t vf); // "2", or with a virtual function "2.1"

}

void set_tcl_prompt(Tcl_Interp* interp);
int do_select_device(Tcl_Interp* interp, uint32_t number);                      // by the command `device`; 0 or 1
int split_dev_arg(std::string_view text, uint32_t* device, uint32_t* function); // "2" or "2.1"; 0 or 1
void get_sel_bus(Tcl_Interp* interp, uint32_t* segment, uint32_t* bus);         // of ::sys(SEL_BUS); or device::any
