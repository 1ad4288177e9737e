// Asks the firmware to give queues to virtual functions (SR-IOV). This is needed if the firmware programs the chip, and
// not the tool itself.
#pragma once
#include "chip/lm_device.h"

// Stores that COUNT virtual functions of PF are enabled. If the firmware programs the chip, this function also asks it
// to give them their queues. Returns 0, or 1 if the firmware refuses.
int hwrm_iov_enable(lm_device& pf, uint16_t count);
void hwrm_iov_disable(lm_device& pf);
// Asks the firmware to give the enabled virtual functions of PF their queues, if it hasn't done so yet. Returns 0, or 1
// if the firmware refuses.
int func_cfg_vfs(lm_device& pf);
