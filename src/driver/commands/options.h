// Helpers for the driver's commands, such as `driver` and `lmdev`. They run an operation on the selected device, check
// numbers, and set the error message.
#pragma once
#include "chip/lm_device.h"
#include "shell/words.h"
#include <functional>

namespace driver {

// Runs OPERATION for the selected device. Returns TCL_OK, or TCL_ERROR with the message FAILURE if no device is set up
// or OPERATION returns anything but 0.
int apply(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation);
// Does the same as the function `apply`, for an operation that can't fail.
int change(Tcl_Interp* interp, std::string_view failure, const std::function<void(lm_device&)>& operation);

// Does the same as the function `apply`, for an operation that writes to the chip. The command also fails if the
// adapter no longer responds after the operation.
int apply_to_chip(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation);

// Parses WORD as a number. Returns false if it isn't a number from LEAST to MOST. In that case the result is Tcl's
// error message, or the text EXPECTED.
bool within(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most,
            const std::string& expected);

// Adds the text EXPECTED to the error message in the result. Returns TCL_ERROR.
int add_expected(Tcl_Interp* interp, const char* expected);

}
