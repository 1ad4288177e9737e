// The MAC addresses of the adapter's PCI functions, as the simulated firmware reports them. The chip has one object of
// this class: chip.own<Addresses>() returns it.
#pragma once
#include "adapter/chip.h"

namespace adapter {

using MacAddress = std::array<uint8_t, 6>;

class Addresses {
public:
    explicit Addresses(Chip& board);
    MacAddress of(uint8_t function) const;

private:
    const Chip& chip;
    std::vector<MacAddress> loaded; // as the firmware read them from the NVRAM when it started
};

}
