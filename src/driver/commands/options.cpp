#include "driver/commands/options.h"
#include "device/access.h"
#include "device/device.h"

namespace driver {

int apply(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation) {
    lm_device* const device = device::selected();
    const bool done = device && device->state >= drv_state::setup && operation(*device) == 0;
    return done ? TCL_OK : shell::fail(interp, failure);
}

int change(Tcl_Interp* interp, std::string_view failure, const std::function<void(lm_device&)>& operation) {
    return apply(interp, failure, [&](lm_device& device) {
        operation(device);
        return 0;
    });
}

int apply_to_chip(Tcl_Interp* interp, std::string_view failure, const std::function<int(lm_device&)>& operation) {
    return apply(interp, failure,
                 [&](lm_device& device) { return operation(device) == 0 && device::answers() ? 0 : -1; });
}

bool within(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most,
            const std::string& expected) {
    if (!shell::number(interp, word, value)) return false;
    if (value >= least && value <= most) return true;

    shell::fail_args(interp, expected.c_str());
    return false;
}

int add_expected(Tcl_Interp* interp, const char* expected) {
    Tcl_AppendResult(interp, "\nwrong # args: should be \"", expected, "\"", nullptr);
    return TCL_ERROR;
}

}
