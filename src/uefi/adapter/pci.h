// Shows the PCI functions of the simulated adapters to programs, as the firmware does with those of real adapters.
#pragma once
#include "adapter/slots.h"

namespace uefi {

// Gives each PCI function that responds a handle with the PCI I/O protocol. All others can only be reached through the
// root bridge I/O protocol: virtual functions, functions that don't respond now, and those that only a later board of a
// slot has. The adapters get PCI segments of their own, so the firmware's root bridges don't have to be changed.
// FUNCTIONS are those of SLOTS. Both must live as long as the driver.
void show_functions(const adapter::Functions& functions, adapter::Slots& slots);

}
