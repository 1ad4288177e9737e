#pragma once
#include "device/device.h"

// Enables COUNT virtual functions of the selected device and sets up their drivers. If one of them fails, all are
// disabled again. Returns 0, or a negative status.
int dg_vf_en(uint16_t count);
// Unloads the drivers of PF's virtual functions, and removes these functions from the table of devices. If DISABLE_IOV
// is true, the functions are also disabled in the chip. Pass false after a reset of the chip, which disables them
// anyway. Returns 0 or -1.
int dg_vfs_cleanup(pci_dev_info_t& pf, bool disable_iov);
