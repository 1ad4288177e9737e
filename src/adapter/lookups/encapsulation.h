// Makes the outer headers of a tunnel, which the transmit engine puts before a frame.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/packets/ways.h"

namespace adapter {

// ENCAPSULATION and SOURCE are the numbers of two records in the engine's memory. Returns the outer headers that these
// two records describe. Only VXLAN and NGE tunnels are simulated: for any other tunnel, the result is empty.
OuterHeaders outer_headers(const Engine& engine, uint32_t encapsulation, uint32_t source);

}
