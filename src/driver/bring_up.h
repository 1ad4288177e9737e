// The firmware's road: it brings a function and its port up, request by request, and takes them down again.
#pragma once
#include "chip/lm_device.h"

// 0, or 1. After a failure of either the function is reset, so that the firmware holds nothing for it; a firmware that
// refuses even that lets go at the next bring-up, which resets the function too.
int hwrm_init(lm_device& device); // the chains must be there
int hwrm_fini(lm_device& device);
