// The firmware's part in virtual functions: where it runs the chip, it gives them their queues.
#pragma once
#include "chip/lm_device.h"

int hwrm_iov_enable(lm_device& pf, uint16_t count); // 0, or 1 when the firmware refused
void hwrm_iov_disable(lm_device& pf);
int func_cfg_vfs(lm_device& pf); // those enabled, once
