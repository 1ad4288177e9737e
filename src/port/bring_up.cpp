#include "port/bring_up.h"
#include "chip/chip_id.h"
#include "host/time.h"
#include "port/link/steps.h"
#include "port/phy.h"

namespace {

using namespace port;

bool is_real(const lm_device& device) { return device.driver_flag & chip::real_silicon; }

uint32_t wait_for_link(job& at) {
    const int tries = at.config.external_phy_type == phy_qp456 ? 12000 : 1000;
    for (int i = 0; i < tries && at.ok() && at.has_port(); ++i) {
        if (const uint32_t speed = lm_hw_pm_get_link_status(at)) return speed;
        os_if_mdelay(1);
    }
    return 0;
}

void lm_init_port_link(job& at) {
    const uint32_t found = wait_for_link(at), speed = found != 0 ? found : usual_speed;
    lm_hw_pm_config_mac(at, speed);

    const bool up = found != 0 && at.ok();
    report_link(at.device, up, speed);
    chip::trace(at.device, trace_error, "Port#%d : Link is %s @ %d\n", at.config.port_idx, up ? "up" : "down", speed);
}

void power_up(job& at) {
    at.shared.powered_up = lm_hw_pm_init_lcpll(at) == 0;
    at.shared.ownership = 1;
}

}

void lm_init_port(lm_device& device) {
    job at(device);
    if (at.config.port_idx >= most_ports)
        return chip::trace(device, trace_error, "The port macro has no port %d\n", at.config.port_idx);

    at.shared.by_firmware.reset(at.config.port_idx);
    if (!is_real(device)) return lm_init_port_emulation(at);
    if (!at.shared.powered_up) power_up(at);
    lm_hw_pm_config_port(at);
    lm_init_port_link(at);
}

void um_hw_pm_reset(lm_device& device) {
    chip::trace(device, trace_verbose, "call lm_hw_pm_reset: lmdev 0x%x\n", device.func_num);
    macro_of(device).powered_up = false;
    if (!is_real(device)) {
        job at(device);
        lm_hw_pm_init_lcpll(at);
    }
    lm_init_port(device);
}

void lm_hw_pm_stop(lm_device& device) {
    job at(device);
    lm_hw_pm_open_loop(at);
    lm_hw_pm_disable_port(at);
}

void port::leave_to_firmware(lm_device& device) {
    if (device.port_num < most_ports) macro_of(device).by_firmware.set(device.port_num);
}

void port::read_link(lm_device& device) {
    const macro& shared = macro_of(device);
    uint32_t speed = 0;
    if (device.hwrm.brought_up && device.port_num < most_ports && shared.by_firmware[device.port_num]) {
        speed = firmware_link_speed(device);
    } else if (shared.port_mode) {
        job at(device);
        speed = lm_hw_pm_get_link_status(at);
        if (speed != 0) lm_hw_pm_follow_speed(at, speed);
    }
    report_link(device, speed != 0, speed);
}
