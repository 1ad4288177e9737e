// Virtual functions of the selected physical function.
#pragma once
#include "device/device.h"

int dg_vf_en(uint16_t count);                             // all of them or none; 0, or a negative status
int dg_vfs_cleanup(pci_dev_info_t& pf, bool disable_iov); // false: a reset of the functions follows
