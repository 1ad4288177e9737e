// Registers of the PCIe block. They belong to the PCIe function that is selected in the register chip::pcie_ep_fid.
#pragma once
#include "formats/pci_cfg.h"

namespace debug::endpoint {

// clang-format off
enum : uint32_t {
    identity = pci_cfg::vendor_id, status_command = pci_cfg::command,
    device_status = pci_cfg::device_control, link_status = pci_cfg::link_control, corr_err_status = 0x110,
    bar_sizes = 0x408, device_ids = 0x434, subsystem_ids = 0x438, offered_capabilities = 0x440,
    link_capability = 0x4DC, extended_capabilities = 0x500,
    // The register first_vf contains the number of the first virtual function, divided by 8.
    vf_count = 0x600, vf_ids = 0x604, vf_bar = 0x608, vf_block = 0x620, first_vf = 0x624,
    tl_control_1 = 0x804, tl_ctrlstat_5 = 0x814, tl_control_6 = 0x83C, tl_rst_ctrl = 0x868, tl_status_0 = 0x874,
    vdm_ctl1 = 0xA0C, vdm_ctl0 = 0xA20,
    dlattn_vec = 0x1040, dl_status = 0x1048, recovery_hist_0 = 0x1CE0, recovery_hist_1 = 0x1CE4,
};
// clang-format on

}
