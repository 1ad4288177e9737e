// The functions' MAC addresses, as the firmware tells them. chip.own<Addresses>() has them.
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
    std::vector<MacAddress> loaded; // by the firmware, when it started
};

}
