// The commands that look at and choose adapters.
#pragma once
#include <cstdint>
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_device_cmd, tcl_al_pci_cmd, tcl_al_pcicfg_cmd, tcl_al_reg_cmd;
Tcl_ObjCmdProc tcl_al_bar_cmd, tcl_al_bits_cmd, tcl_al_hmem_cmd;

extern const char tcl_al_device_usage[], tcl_al_pci_usage[], tcl_al_pcicfg_usage[], tcl_al_reg_usage[];

// Publishes the selected device in ::current. SELECTION: its number in bits 16-31, the virtual function's
// below; 0 when none is selected.
void tcl_al_update_cur_dev(Tcl_Interp* interp, uint32_t selection);

extern bool reprog_mode;    // a front end drives the tool: `device` lists in XML
extern uint32_t asic_count; // adapter chips that are handled together: 1 or 2
