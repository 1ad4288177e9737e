// The module in the board's cage, an SFP+ or a QSFP, by chip.own<Module>(). The firmware reads it, and so do the
// PHYs that have a cage.
#pragma once
#include "adapter/faults.h"
#include <array>
#include <span>

namespace adapter {

struct Chip;

class Module {
public:
    using Page = std::array<uint8_t, 256>;

    static constexpr uint8_t identity_address = 0xA0, diagnostics_address = 0xA2; // a QSFP has only the first
    static constexpr uint8_t limits_page = 3; // of a QSFP, whose upper half has one of several pages

    explicit Module(Chip& chip);

    // The bytes from OFFSET on, which wraps. False: nobody answers at this address of the two-wire bus.
    bool read(uint32_t address, uint32_t offset, std::span<uint8_t> bytes, uint8_t upper_page = 0) const;

    Page identity{}, diagnostics{}; // of an SFP+, as SFF-8472 lays them out

private:
    const Page* page_at(uint32_t address, uint8_t upper_page) const;

    Page qsfp{}, qsfp_limits{}; // as SFF-8636 does, with the upper pages 0 and 3
    const Faults& faults;
};

}
