// The log file: a copy of everything that the console shows, input and output.
#pragma once
#include "shell/tcl.h"

int tcl_al_log_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]);
extern const char tcl_al_log_usage[];
void tcl_al_log_cleanup();

void tcl_io_log_write(std::string_view text); // nothing while no log is open

namespace shell {

void log_test_time();                  // from now on a log ends with its duration as that of a test
void log_trace(std::string_view text); // of a log opened for debugging
bool log_forbids_pause();              // the pager must not stop

}
