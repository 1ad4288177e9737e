// What the options of the driver's commands share.
#pragma once
#include "chip/lm_device.h"
#include "shell/words.h"
#include <functional>

namespace driver {

// Runs OPERATION on the selected device. When none is set up, or it answers anything but 0: TCL_ERROR, with FAILURE.
int apply(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation);
// The same for an operation that never refuses.
int change(Tcl_Interp* interp, std::string_view failure, const std::function<void(lm_device&)>& operation);

// As apply, for an operation that reaches the chip: it has also failed when the adapter doesn't answer afterwards.
int apply_to_chip(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation);

// A number from LEAST to MOST. False, with Tcl's message or with what is EXPECTED.
bool within(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most,
            const std::string& expected);

// Adds what is EXPECTED to a result that says what is wrong; TCL_ERROR.
int add_expected(Tcl_Interp* interp, const char* expected);

}
