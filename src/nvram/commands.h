// The Tcl commands for the NVRAM (the board's flash memory), and a few for the firmware and the production line. The
// command `nvm` is declared in nvm/subcommands.h.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_vpd_cmd, tcl_al_provision_cmd;
extern const char tcl_al_vpd_usage[], tcl_al_provision_usage[];

Tcl_ObjCmdProc tcl_al_fru_access_cmd, tcl_al_get_otp_cmd, tcl_al_set_otp_cmd, tcl_al_hdma_test_cmd;
Tcl_ObjCmdProc tcl_al_nvram_test_hwrm_cmd, tcl_al_fwcmd_cmd;

// The commands that the script of `nvm cfg` uses. Older chips keep the configuration in blocks, newer chips in
// variables of the firmware.
Tcl_ObjCmdProc tcl_nvm_load, tcl_nvm_store, tcl_nvm_free_structs, tcl_nvm_get_bits, tcl_nvm_set_bits;
Tcl_ObjCmdProc tcl_nvm_get_max_cfgs, tcl_nvm_show_nvm_offset, tcl_nvm_show_shmem_offset;
Tcl_ObjCmdProc tcl_nvm_set_var, tcl_al_nvm_get_bits_cfgh_cmd, tcl_al_read_byte_list_cfgh_cmd;
