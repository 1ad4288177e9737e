// Address translation (NAT): an action record can give a frame another address and another port.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/packets/ways.h"

namespace adapter {

// Which entries of the engine's tables hold the new values. 0 stands for none: the frame then keeps its own value.
struct Translation {
    struct End {
        uint32_t address = 0, port = 0;
    };
    End source{}, destination{};
};

// Returns the translated frame, or nothing if the frame stays as it is. Checksums that were right are right again.
std::vector<uint8_t> translated(const Engine& engine, const Subject& subject, const Translation& wanted);

}
