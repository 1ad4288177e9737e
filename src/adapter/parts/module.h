// The SFP+ module in the board's cage, by chip.own<Module>(). The serial controller reaches it, and so do the PHYs
// that have a cage.
#pragma once
#include "adapter/faults.h"
#include <array>
#include <span>

namespace adapter {

struct Chip;

class Module {
public:
    static constexpr uint8_t identity_address = 0xA0, diagnostics_address = 0xA2;

    explicit Module(Chip& chip);

    // The bytes from OFFSET on, which wraps. False: nobody answers at this address of the two-wire bus.
    bool read(uint32_t address, uint32_t offset, std::span<uint8_t> bytes) const;

    std::array<uint8_t, 256> identity{}, diagnostics{}; // as SFF-8472 lays them out

private:
    const Faults& faults;
};

}
