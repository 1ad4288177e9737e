// The table of PCI functions, and the one that commands work on.
#pragma once
#include "chip/dev_info.h"
#include "host/pci.h"

struct pci_dev_info_t {
    pci_dev_rec_t pci_info{};          // as the scan read it
    uint32_t device_control = 0;       // as the scan read it, for a restore
    uint32_t sriov_cap = 0;            // its offset; 0: none
    uint32_t vf_bar[6] = {};           // of its virtual functions, as device_control
    std::unique_ptr<lm_device> device; // null: no adapter of ours
    bool hidden = false;               // listed, but not configured: its registers lie behind the configuration window
    uint8_t board_idx = 0;
    uint16_t max_vfs = 0;
    uint32_t idx = 0; // in br_devices, its device number - 1; of a virtual function: in its parent's vf_devices
    std::vector<pci_dev_info_t> vf_devices;
    pci_dev_info_t* parent_pf_dev = nullptr; // null: a physical function
};

namespace device {
inline constexpr uint32_t any = 0xFFFFFFFF, any_id = 0xFFFF; // as a filter; the second for vendors and devices
}

int dg_pci_scan(uint32_t segment, uint32_t bus);                      // once
std::span<pci_dev_info_t> dg_pci_devices();                           // every function of the host
std::span<pci_dev_info_t* const> br_devices();                        // the adapters': device number n is entry n - 1
pci_dev_info_t* dg_dev_info_by_idx(uint32_t number, uint32_t vf = 0); // both from 1; null: no such device

std::vector<pci_dev_rec_t> dg_pci_list(bool with_vfs); // each virtual function behind its parent
std::vector<pci_dev_rec_t> dg_pci_search(uint32_t device_id, uint32_t vendor_id, uint32_t class_code);

// The selected device. A selection also sets the function that pcicfg_dut_read and its kin reach.
pci_dev_info_t* dg_current(); // null: none
void dg_select_dev(pci_dev_info_t& device);
void dg_unselect_dev();
const char* dg_get_drv_state(); // "SETUP"; empty: none is selected

// The device's information as of now. Of the current one when hidden: only the size of its NVRAM.
bool dg_get_dev_info(const pci_dev_info_t& device, um_dev_info_t& info); // false: there is none
um_dev_info_t dg_get_info();
uint32_t dg_get_nvram_size(); // by the chip's strap register; 128 KiB when that can't be read
int dg_refresh_cur_dev();     // reads identity and chip again; -4: no device
void dg_read_dev_info_all();  // and through the firmware, of every adapter that answers
bool dg_reset_fastboot();     // ends a diagnostic start of the firmware that nobody asked for: true, it starts anew

// No-PCI mode: no scan, registers over the debug UART.
bool dg_get_no_pci_mode();
void dg_set_no_pci_mode();

namespace device {

lm_device* selected(); // the function of dg_current; null: none
void forget_all();     // once their drivers are unloaded: the next scan starts anew

}
