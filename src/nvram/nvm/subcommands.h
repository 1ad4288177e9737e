// The command `nvm` and its subcommands. Each subcommand gets the arguments after its name.
#pragma once
#include "shell/words.h"

Tcl_ObjCmdProc tcl_al_nvm_cmd;
extern const char tcl_al_nvm_usage[];

namespace nvram {

using subcommand = int(Tcl_Interp* interp, shell::args words);

}

nvram::subcommand tcl_al_nvm_read_cmd, tcl_al_nvm_show_cmd, tcl_al_nvm_dump_cmd, tcl_al_nvm_crc_cmd;
nvram::subcommand tcl_al_nvm_dir_cmd, tcl_al_nvm_erase_cmd, tcl_al_nvm_cfgchk_cmd;
nvram::subcommand tcl_al_nvm_prg_cmd, tcl_al_nvm_fill_cmd, tcl_al_nvm_clear_cmd, tcl_al_nvm_blank_cmd;
nvram::subcommand tcl_al_nvm_usrblk_cmd, tcl_al_nvm_upgrade_cmd, tcl_al_nvm_chk_pkgcfg_cmd;
nvram::subcommand tcl_al_nvm_pkgdump_cmd, tcl_al_nvm_pkgprg_cmd, tcl_al_nvm_pkginstall_cmd;
nvram::subcommand tcl_al_nvm_getvar_cmd, tcl_al_nvm_setvar_cmd;
