#include "port/macro.h"
#include "chip/chip_id.h"
#include "device/device.h"
#include "port/pm_intf.h"
#include "port/state.h"

namespace {

struct pause_switch {
    uint16_t mac_register;
    uint64_t shown, switched;
};

constexpr uint64_t bit(int number) { return uint64_t{1} << number; }

// By kind and direction. Sending PFC takes a second bit.
constexpr pause_switch switches[2][2] = {{{0xE, bit(36), bit(36)}, {0xE, bit(37), bit(37) | bit(32)}},
                                         {{0xD, bit(18), bit(18)}, {0xD, bit(17), bit(17)}}};

const pause_switch& switch_for(port::pause_kind kind, port::direction way) {
    return switches[static_cast<size_t>(kind)][static_cast<size_t>(way)];
}

port::pm_register register_of(const lm_device& device, const pause_switch& which) {
    const uint16_t mac_base = device.driver_flag & chip::real_silicon ? 0x600 : 0;
    return {static_cast<uint16_t>(mac_base + which.mac_register), device.port_num};
}

}

// The chip's first function keeps it for all.
port::macro& port::macro_of(lm_device& device) {
    const platform::Location at = device.pci_io.location();
    for (pci_dev_info_t* const function : br_devices()) {
        const platform::Location& there = function->pci_info.location;
        if (function->device && there.segment == at.segment && there.bus == at.bus)
            return state_of(*function->device).shared;
    }
    return state_of(device).shared;
}

void lm_set_ownership(lm_device& device, uint32_t ownership) {
    port::macro& macro = port::macro_of(device);
    macro.ownership = ownership;
    if (ownership == 0) macro.powered_up = false;
}

int lm_get_pause(lm_device& device, port::pause_kind kind, port::direction way, bool& on) {
    const pause_switch& which = switch_for(kind, way);
    uint64_t value;
    if (pm_intf_mac_reg_read(device, register_of(device, which), value) != 0) return -1;

    on = (value & which.shown) != 0;
    return 0;
}

int lm_set_pause(lm_device& device, port::pause_kind kind, port::direction way, bool on) {
    const pause_switch& which = switch_for(kind, way);
    const port::pm_register control = register_of(device, which);
    uint64_t value;
    if (pm_intf_mac_reg_read(device, control, value) != 0) return -1;
    return pm_intf_mac_reg_write(device, control, on ? value | which.switched : value & ~which.switched);
}
