// What each PCI function of the chip has for itself.
#pragma once
#include "adapter/config_space.h"

namespace adapter {

struct Function {
    ConfigSpace config;
    const Function* parent = nullptr; // of a virtual function
    uint16_t vf_index = 0;
    std::array<uint32_t, 1024> control{}; // BAR 0 below its windows
    std::array<uint32_t, 48 * 4> msix{};  // for each vector an address of two words, data, and a mask
};

}
