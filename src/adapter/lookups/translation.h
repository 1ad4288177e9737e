// Address translation (NAT): an action record can give a frame another address and another port.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/packets/ways.h"

namespace adapter {

// The indices of the table entries that hold the new addresses and ports. If an index is 0, the frame keeps its own
// address or port.
struct Translation {
    struct End {
        uint32_t address = 0, port = 0;
    };
    End source{}, destination{};
};

// Returns the translated frame, or nothing if the frame doesn't change. The checksums are adjusted to the new addresses
// and ports, but a checksum that was wrong stays wrong.
std::vector<uint8_t> translated(const Engine& engine, const Subject& subject, const Translation& wanted);

}
