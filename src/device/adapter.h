// Finds the PCI functions that belong to the same adapter.
#pragma once
#include "device/device.h"

bool dg_is_same_adapter(const pci_dev_info_t& a, const pci_dev_info_t& b);
// NUMBERS are the numbers of devices on one adapter. Returns the number of the first other device on this adapter, or
// -1 if there is none.
int dg_get_other_pf_idx(std::span<const uint32_t> numbers);

// Selects the first device of the next adapter, or selects the current device again if it is on the last adapter.
// Returns 0, or -1 if no device is selected.
int dg_select_other_asic();

namespace device {

// Whether DEVICE, which may be a virtual function, is on the same adapter as FUNCTION.
bool shares_adapter(const lm_device& device, const pci_dev_info_t& function);
// Returns the first PCI function of the adapter that DEVICE is on. The state that all PCI functions of an adapter share
// is stored there.
lm_device& first_function(lm_device& device);

}
