// The table of all PCI functions of the host, and the selected device, which commands work on.
#pragma once
#include "chip/dev_info.h"
#include "host/pci.h"
#include <string>

struct pci_dev_info_t {
    pci_dev_rec_t pci_info{};          // what the scan of the PCI bus has read
    uint32_t device_control = 0;       // this register's value at the scan; `pci init` writes it back
    uint32_t sriov_cap = 0;            // the offset of the SR-IOV capability, or 0
    uint32_t vf_bar[6] = {};           // BARs of the virtual functions; `pci init` writes them back
    std::unique_ptr<lm_device> device; // null if the PCI function isn't one of our adapters
    // The set-up of a hidden device has failed. Its registers are reached through the PCI configuration space.
    bool hidden = false;
    uint8_t board_idx = 0;
    uint16_t max_vfs = 0;
    // The device's number - 1, which is its place in br_devices. For a virtual function, its place in vf_devices of its
    // physical function.
    uint32_t idx = 0;
    std::vector<pci_dev_info_t> vf_devices;
    pci_dev_info_t* parent_pf_dev = nullptr; // null if this is a physical function
};

namespace device {
// Values for a filter that lets everything pass. any_id is for vendor and device ids, `any` is for all other numbers.
inline constexpr uint32_t any = 0xFFFFFFFF, any_id = 0xFFFF;
}

// Scans the PCI bus, unless this is already done. Returns 0.
int dg_pci_scan(uint32_t segment, uint32_t bus);
std::span<pci_dev_info_t> dg_pci_devices();    // all PCI functions of the host
std::span<pci_dev_info_t* const> br_devices(); // only our adapters: device N is entry N - 1
// Returns device NUMBER, or its virtual function VF if VF isn't 0. Both numbers start at 1. Returns null if there is no
// such device.
pci_dev_info_t* dg_dev_info_by_idx(uint32_t number, uint32_t vf = 0);

std::vector<pci_dev_rec_t> dg_pci_list(bool with_vfs); // a virtual function follows its physical function
std::vector<pci_dev_rec_t> dg_pci_search(uint32_t device_id, uint32_t vendor_id, uint32_t class_code);

// The selected device. To select one also makes it the device under test of device/access.h.
pci_dev_info_t* dg_current(); // null if no device is selected
void dg_select_dev(pci_dev_info_t& device);
void dg_unselect_dev();
const char* dg_get_drv_state(); // the driver's state, such as "SETUP", or "" if no device is selected

// Fills INFO with the device's present state. Returns false if DEVICE isn't one of our adapters.
bool dg_get_dev_info(const pci_dev_info_t& device, um_dev_info_t& info);
// Returns the state of the selected device. If the device is hidden, only the size of its NVRAM is filled in.
um_dev_info_t dg_get_info();
// Reads the size of the NVRAM in bytes from the chip, or returns 128 KiB if the chip can't be read.
uint32_t dg_get_nvram_size();
// Reads the PCI identity and the chip of the selected device again. Returns 0, -1 if this fails, or
// device::invalid_parameters if no device is selected.
int dg_refresh_cur_dev();
void dg_read_dev_info_all(); // Reads the NVRAM's data about each device through the firmware.
// The firmware can start in a diagnostic mode. If it has done so without a test that asked for it, this function
// restarts the firmware and returns true.
bool dg_reset_fastboot();

// In no-PCI mode, the tool doesn't scan the PCI bus, and reaches the chip only through its debug UART.
bool dg_get_no_pci_mode();
void dg_set_no_pci_mode();

namespace device {

lm_device* selected(); // the driver's object for dg_current(), or null
void forget_all();     // Empties the table, so that the next scan starts again. Unload the drivers first.

// Returns why the selected device can't be used over PCI, and what to do if that helps. Returns an empty string if the
// device can be used.
std::string obstacle();

}
