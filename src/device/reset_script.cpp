#include "device/reset_script.h"
#include "shell/print.h"
#include "shell/tcl.h"

int device::prepare_reset_script(Tcl_Interp* interp) {
    const int code = shell::run(interp, {"source", "mcpFlr.tcl"});
    return code == TCL_OK ? shell::run(interp, {"mcp_flr_prep"}) : code;
}

int device::run_reset_script(Tcl_Interp* interp, uint32_t master) {
    const int code = shell::run(interp, {"mcp_flr", std::to_string(master)});
    if (code != TCL_OK) say("MCP script execution (mcp_flr %u) returned an error\n", master);
    return code;
}
