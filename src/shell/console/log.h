// The log file, which gets a copy of the console's input and output.
#pragma once
#include "shell/tcl.h"

int tcl_al_log_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
extern const char tcl_al_log_usage[];
void tcl_al_log_cleanup();

void tcl_io_log_write(std::string_view text); // has no effect while no log is open

namespace shell {

void log_test_time();                  // from now on, the duration at a log's end is called "Total test time"
void log_trace(std::string_view text); // writes to a log that was opened with `log open_debug`
bool log_forbids_pause();              // whether `log open FILE -nopause` has switched off the pauses

}
