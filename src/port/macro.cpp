#include "port/macro.h"
#include "device/adapter.h"
#include "port/link/xlmac.h"
#include "port/state.h"

namespace {

struct pause_switch {
    port::xlmac_register control;
    uint64_t shown, also_switched = 0;
};

// The first index is the kind of flow control, the second one the direction.
constexpr pause_switch switches[2][2] = {
    {{port::xlmac_pfc_ctrl, XLMAC_PFC_CTRL_RX_PFC_EN_HI},
     {port::xlmac_pfc_ctrl, XLMAC_PFC_CTRL_TX_PFC_EN_HI, XLMAC_PFC_CTRL_PFC_REFRESH_EN_HI}},
    {{port::xlmac_pause_ctrl, XLMAC_PAUSE_CTRL_RX_PAUSE_EN}, {port::xlmac_pause_ctrl, XLMAC_PAUSE_CTRL_TX_PAUSE_EN}}};

const pause_switch& switch_for(port::pause_kind kind, port::direction way) {
    return switches[static_cast<size_t>(kind)][static_cast<size_t>(way)];
}

}

port::macro& port::macro_of(lm_device& device) { return state_of(device::first_function(device)).shared; }

void lm_set_ownership(lm_device& device, uint32_t ownership) {
    port::macro& macro = port::macro_of(device);
    macro.ownership = ownership;
    if (ownership == 0) macro.powered_up = false;
}

int lm_get_pause(lm_device& device, port::pause_kind kind, port::direction way, bool& on) {
    const pause_switch& which = switch_for(kind, way);
    uint64_t value;
    if (pm_intf_mac_reg_read(device, port::xlmac(device, which.control), value) != 0) return -1;

    on = (value & which.shown) != 0;
    return 0;
}

int lm_set_pause(lm_device& device, port::pause_kind kind, port::direction way, bool on) {
    const pause_switch& which = switch_for(kind, way);
    const port::pm_register control = port::xlmac(device, which.control);
    const uint64_t switched = which.shown | which.also_switched;
    uint64_t value;
    if (pm_intf_mac_reg_read(device, control, value) != 0) return -1;
    return pm_intf_mac_reg_write(device, control, on ? value | switched : value & ~switched);
}
