// The MAC addresses of the functions, as the firmware reports them. Blocks get them with chip.own<Addresses>().
#pragma once
#include "adapter/chip.h"
#include "adapter/nvram/configuration.h"

namespace adapter {

class Addresses {
public:
    explicit Addresses(Chip& board);
    MacAddress of(uint8_t function) const;

private:
    const Chip& chip;
    std::vector<MacAddress> loaded; // as the firmware read them from the NVRAM when it started
};

}
