// Tcl commands for the scripts of the production line. They do work that Tcl can't do, or can't do safely.
#pragma once
#include <tcl.h>

Tcl_ObjCmdProc tcl_al_block_rows_cmd;  // _regtest::rows BLOCK registers|arrays
Tcl_ObjCmdProc tcl_al_march_cmd;       // _memtest::march ADDRESS WORDS ENTRY_WORDS ENTRY_BITS
Tcl_ObjCmdProc tcl_al_finally_cmd;     // ts_finally SCRIPT UNDO
Tcl_ObjCmdProc tcl_al_run_program_cmd; // _prvsn::run LOG PROGRAM ?WORD ...?
Tcl_ObjCmdProc tcl_al_drop_keys_cmd;   // _led_test::drop_keys
Tcl_ObjCmdProc tcl_al_wait_key_cmd;    // _led_test::key SECONDS
Tcl_ObjCmdProc tcl_al_reprogram_cmd;   // _reprog::program FILE ADDRESSES KEEP_VPD
Tcl_ObjCmdProc tcl_al_stored_addresses_cmd, tcl_al_finish_package_cmd;
Tcl_ObjCmdProc tcl_al_write_and_check_items_cmd; // _reprog::write_and_check_items SCRIPT
Tcl_ObjCmdProc tcl_al_check_package_cmd, tcl_al_check_items_cmd, tcl_al_check_vpd_text_cmd;
