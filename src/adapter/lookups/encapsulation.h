// Outer headers that the transmit engine puts in front of a frame.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/packets/ways.h"

namespace adapter {

// As the records at these pointers have them. Only VXLAN and NGE: empty for anything else.
OuterHeaders outer_headers(const Engine& engine, uint32_t encapsulation, uint32_t source);

}
