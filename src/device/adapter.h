// Functions that share an adapter.
#pragma once
#include "device/device.h"

bool dg_is_same_adapter(const pci_dev_info_t& a, const pci_dev_info_t& b);
int dg_get_other_pf_idx(std::span<const uint32_t> numbers); // the adapter's first device not among them; -1: none

// Selects the next adapter, or the current device when it is the last one. -1: none is selected.
int dg_select_other_asic();

namespace device {

bool shares_adapter(const lm_device& device, const pci_dev_info_t& function); // DEVICE may be a virtual function
lm_device& first_function(lm_device& device); // of its adapter, which keeps what they all share

}
