// The firmware's part in virtual functions (SR-IOV). If the firmware runs the chip, it gives each virtual function its
// queues.
#pragma once
#include "chip/lm_device.h"

// Stores that COUNT virtual functions of PF are enabled. If the firmware runs the chip, it is asked to give them their
// queues. Returns 0, or 1 if the firmware refuses.
int hwrm_iov_enable(lm_device& pf, uint16_t count);
void hwrm_iov_disable(lm_device& pf);
// Asks the firmware to give the enabled virtual functions of PF their queues, if it hasn't done so yet. Returns 0, or 1
// if the firmware refuses.
int func_cfg_vfs(lm_device& pf);
