// The first stage of the classification engines, as their registers have it: L2 context, action record, bridge.
// The lookups behind it aren't modelled: a context that asks for one drops its frames.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/ways.h"
#include "adapter/parts/tcams.h"

namespace adapter {

struct L2Key; // what the parser hands to the first stage

class Classifier {
public:
    explicit Classifier(Chip& chip);

    uint32_t ports_for(const Subject& leaving, uint32_t function, uint32_t interface); // a bit each; 0: it is dropped
    std::vector<uint16_t> vnics_for(const Subject& arrived, uint32_t port);

private:
    enum Side : uint32_t { receive, transmit };

    uint32_t read(Side side, uint32_t offset) {
        return bus.read((side == receive ? receive_engine : transmit_engine) + offset);
    }
    std::optional<uint32_t> target(Side side, const L2Key& key, uint32_t interface, uint32_t default_context);
    std::optional<uint32_t> act(Side side, uint32_t pointer);
    std::optional<uint32_t> bridge(const L2Key& key);

    Bus& bus;
    Tcams& tcams;
    const bool wide_interfaces;
};

}
