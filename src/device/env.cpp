#include "device/env.h"
#include "device/adapter.h"
#include "device/vf.h"
#include "formats/pci_cfg.h"
#include "host/host.h"
#include "host/uart.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <string>

namespace {

device::driver_calls upper = {};

// Stores which function of an adapter was set up last: sets last_func for DEVICE, and clears it for all other functions
// of the same adapter.
void dg_set_last_func(pci_dev_info_t& device) {
    for (pci_dev_info_t* const other : br_devices()) {
        if (dg_is_same_adapter(*other, device)) other->device->last_func = other == &device;
    }
}

void set_up(pci_dev_info_t& device) {
    const int status = um_setup_drv(*device.device);
    msg_printf(no_colour, print_verbose, "Moving to SETUP: %d: %s\n", status, diag_status_str(status));
    msg_printf(no_colour, print_inform, " dg_dev_get_info res %x \n", static_cast<uint32_t>(status));
    if (status == 0) return dg_set_last_func(device);

    say("Device %u is not configured\n", device.idx + 1);
    device.hidden = true;
}

bool dg_dev_drv_is_loaded(const lm_device& device) {
    msg_printf(no_colour, print_inform, "Drv. state is %d\n", static_cast<int>(device.state));
    return device.state != drv_state::found;
}

// Switches off the DMA of a PCI function, because other programs may soon use the memory that the function has used.
void switch_dma_off(const pci_dev_rec_t& record) {
    uint32_t command = 0;
    if (!record.io || record.io->config_read(pci_cfg::command, 2, command) != 0) return;
    record.io->config_write(pci_cfg::command, 2, command & ~pci_cfg::bus_master);
}

void poll(pci_dev_info_t& device) {
    if (device.device) upper.drv_poll(*device.device);
}

}

int dg_env_init(bool scan, uint32_t segment, uint32_t bus) {
    if (scan) return dg_pci_scan(segment, bus);

    msg_printf(no_colour, print_inform, "Working in NO_PCI mode\n");
    return os_if_uart_open(port_min);
}

void dg_setup_dev() {
    for (pci_dev_info_t* const device : br_devices()) {
        if (!device->hidden && !dg_dev_drv_is_loaded(*device->device)) set_up(*device);
    }
}

int dg_cleanup() {
    int status = 0;
    for (pci_dev_info_t* const device : br_devices()) {
        msg_printf(no_colour, print_inform, "## dg_cleanup_one_br_device: Cleaning up the device\n");
        if (!device->vf_devices.empty()) status |= dg_vfs_cleanup(*device, true);
        status |= device::unload(*device);
    }
    device::forget_all();
    return status;
}

const char* diag_status_str(int status) {
    constexpr const char* texts[] = {"Success",
                                     "Failure",
                                     "Not enough resources",
                                     "Access denied",
                                     "Invalid parameters",
                                     "Pending",
                                     "Invalid directory index",
                                     "Bogus value read",
                                     "There was timeout",
                                     "Connection closed",
                                     "Aborted",
                                     "Upload in progress"};
    return status <= 0 && status > -static_cast<int>(std::size(texts)) ? texts[-status] : "Failure";
}

void device::set_driver(const driver_calls& calls) { upper = calls; }

int device::unload(pci_dev_info_t& device) {
    const int status = device.device && upper.fini_drv ? upper.fini_drv(*device.device) : 0;
    device.device.reset();
    switch_dma_off(device.pci_info);
    return status == 0 ? 0 : -1;
}

void device::set_up_anew(pci_dev_info_t& device) {
    device.vf_devices.clear();
    auto fresh = std::make_unique<lm_device>(*device.pci_info.io);
    // The adapter may still be the same one. Its firmware may then still write responses to this memory, so the tool
    // mustn't free it.
    fresh->hwrm = std::move(device.device->hwrm);
    fresh->loans = std::move(device.device->loans);
    device.device = std::move(fresh);
    device.hidden = false;
    set_up(device);
}

void dg_drv_poll_all() {
    if (dg_get_no_pci_mode() || !dg_current() || !upper.drv_poll) return;

    const host::critical_section no_interrupts; // so that a device's timer doesn't service it at the same time
    for (pci_dev_info_t* const device : br_devices()) {
        poll(*device);
        for (pci_dev_info_t& vf : device->vf_devices) poll(vf);
    }
}
