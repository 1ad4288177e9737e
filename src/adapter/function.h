// The state that each PCI function of the simulated chip has for itself.
#pragma once
#include "adapter/config_space.h"

namespace adapter {

struct MsixVector {
    uint32_t address_low, address_high, data, control;
};

struct Function {
    ConfigSpace config;
    const Function* parent = nullptr; // the physical function of a virtual one, otherwise null
    uint16_t vf_index = 0;
    std::array<uint32_t, 1024> control{}; // the first 4 KiB of BAR 0; the windows to the chip's registers follow
    std::array<MsixVector, 48> msix{};
};

}
