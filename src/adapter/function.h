// What each PCI function of the chip has for itself.
#pragma once
#include "adapter/config_space.h"

namespace adapter {

struct MsixVector {
    uint32_t address_low, address_high, data, control;
};

struct Function {
    ConfigSpace config;
    const Function* parent = nullptr; // of a virtual function
    uint16_t vf_index = 0;
    std::array<uint32_t, 1024> control{}; // BAR 0 below its windows
    std::array<MsixVector, 48> msix{};
};

}
