#pragma once
#include "platform/platform.h"
#include <array>
#include <optional>

namespace platform {

// Returns the PCI functions that the firmware has found when the computer started. If one of them belongs to an
// adapter, the list also has the other functions that this adapter's slot can have: the next board in the slot may have
// more ports.
std::vector<std::unique_ptr<PciFunction>> find_functions();

// Returns the virtual PCI function (VF) at PLACE. BARS are the addresses of its memory.
std::unique_ptr<PciFunction> reach_vf(Location place, const std::array<uint64_t, 3>& bars);

// Returns an object that stands for the firmware's drivers of all adapters among FUNCTIONS, or nothing if there are no
// adapters. Its unload() also lets the adapters reach the memory for DMA. If the firmware refuses this, unload() calls
// DMA_REFUSED.
std::optional<Driver> driver_of_adapters(const std::vector<std::unique_ptr<PciFunction>>& functions,
                                         std::function<void()> dma_refused);

}
