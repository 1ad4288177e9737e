// The commands that list and select devices, and that read and write their registers and memories.
#pragma once
#include <cstdint>
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_device_cmd, tcl_al_pci_cmd, tcl_al_pcicfg_cmd, tcl_al_reg_cmd;
Tcl_ObjCmdProc tcl_al_bar_cmd, tcl_al_bits_cmd, tcl_al_hmem_cmd;

Tcl_ObjCmdProc tcl_al_obstacle_cmd; // returns device::obstacle()

extern const char tcl_al_device_usage[], tcl_al_pci_usage[], tcl_al_pcicfg_usage[], tcl_al_reg_usage[];

// Writes what is known about the selected device to the Tcl array ::current. SELECTION has the device's number in bits
// 16-31, and the number of the virtual function in bits 0-15. It is 0 if no device is selected.
void tcl_al_update_cur_dev(Tcl_Interp* interp, uint32_t selection);

extern bool reprog_mode;    // another program controls the tool: `device` prints XML
extern uint32_t asic_count; // how many adapters `pci init` restores: 1 or 2
