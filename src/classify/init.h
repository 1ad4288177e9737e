// Both engines from their reset to a working default.
#pragma once
#include "chip/lm_device.h"

// 1: the memories don't get ready, or the host has none for the EEM tables. What it takes goes back at the unload.
int lm_cfa_init(lm_device& device);
