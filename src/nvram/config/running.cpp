// Finds the copies of the configuration blocks that the running firmware made when it started, and still uses.
#include "device/access.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/device.h"
#include "formats/firmware/header.h"
#include "nvram/config.h"
#include "shell/tcl.h"

namespace {

using namespace firmware;

// Returns the member of the firmware's device record that has the addresses of the configuration blocks of this kind,
// or null if there is none.
constexpr const member* addresses_of(xcfg_kind kind) {
    switch (kind) {
    case xcfg_kind::shared: return &hw_device_info["cfg_ptr"];
    case xcfg_kind::port: return &hw_device_info["port_cfgs"];
    case xcfg_kind::function: return &hw_device_info["func_cfgs"];
    case xcfg_kind::hcapi_rm: return &hw_device_info["hcapi_rm_cfg"];
    case xcfg_kind::security: return &hw_device_info["security_cfg_ptr"];
    default: return nullptr;
    }
}

bool read(uint32_t address, uint32_t& word) {
    const uint32_t place = scratchpad_register(address);
    return place != 0 && dg_reg_read(place, &word) == 0;
}

}

int nvram::find_running_config(Tcl_Interp* interp, xcfg_kind kind, uint16_t ordinal, uint32_t& place) {
    place = 0;
    const member* const addresses = addresses_of(kind);
    if (!addresses || ordinal >= std::max<uint16_t>(addresses->holds.count, 1)) return TCL_OK;

    uint32_t header, signature, device, copy;
    if (!read(rodod_anchor, header) || !read(header, signature) || signature != cfw_shmem.signature() ||
        !read(header + cfw_shmem["bc_global_data_offset"].offset, device) ||
        !read(device + addresses->at(ordinal), copy))
        return shell::fail(interp, device::answers() ? "The adapter's memory shows no running firmware."
                                                     : "The adapter doesn't answer.");

    if (copy != 0) place = scratchpad_register(copy);
    return TCL_OK;
}
