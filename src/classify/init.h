// Brings both classification engines, receive and transmit, from their reset into a working default state.
#pragma once
#include "chip/lm_device.h"

// Returns 0, or 1 if the engines' memories don't become ready, or if the EEM tables (see lookups/eem.h) can't be set
// up. The table entries that this function takes are freed when the driver is unloaded.
int lm_cfa_init(lm_device& device);
