// What the receivers of the PCIe lanes measure of their signal's eye.
#pragma once
#include <cstdint>
#include <vector>

namespace adapter {

std::vector<uint8_t> eye_projection(uint8_t lane); // settings and edges
std::vector<uint8_t> eye_map(uint8_t lane);        // settings, then bits and errors at 41 by 127 positions

}
