#pragma once
#include "platform/platform.h"
#include <array>
#include <optional>

namespace platform {

// Returns the PCI functions that the firmware has found when the computer started. If one of them belongs to an
// adapter, the list also has the other functions that this adapter's slot can have: the next board in the slot may have
// more ports.
std::vector<std::unique_ptr<PciFunction>> find_functions();

// Returns the virtual function at this place. BARS are the addresses of its memory.
std::unique_ptr<PciFunction> reach_vf(Location place, const std::array<uint64_t, 3>& bars);

// Returns the firmware's network driver, if it can use adapters among FUNCTIONS.
std::optional<Driver> driver_of_adapters(const std::vector<std::unique_ptr<PciFunction>>& functions);

}
