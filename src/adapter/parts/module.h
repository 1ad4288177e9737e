// The optical module that is plugged into the first port: an SFP+, a QSFP28, or none. The simulated firmware reads its
// memory, and so do simulated external PHYs. The chip has one object of this class: chip.own<Module>() returns it.
#pragma once
#include "adapter/faults.h"
#include <array>
#include <span>

namespace adapter {

struct Chip;

class Module {
public:
    using Page = std::array<uint8_t, 256>;

    static constexpr uint8_t identity_address = 0xA0, diagnostics_address = 0xA2; // on the two-wire bus
    static constexpr uint8_t limits_page = 3; // the page of a QSFP's memory that holds the module's limits

    explicit Module(Chip& chip);

    // Fills BYTES with the content of the module's memory from OFFSET on. After byte 255, it continues with byte 0.
    // ADDRESS is the module's address on the two-wire bus. Returns false if no module responds to this address.
    bool read(uint32_t address, uint32_t offset, std::span<uint8_t> bytes, uint8_t upper_page = 0) const;

    Page identity{}, diagnostics{}; // the memories of an SFP+, laid out as SFF-8472 says

private:
    const Page* page_at(uint32_t address, uint8_t upper_page) const;

    Page qsfp{}, qsfp_limits{}; // the memory of a QSFP, laid out as SFF-8636 says, with the upper pages 0 and 3
    const Faults& faults;
};

}
