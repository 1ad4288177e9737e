// The chip's statistics contexts. A function's frames are counted in the context of its number.
#pragma once
#include "adapter/bus.h"
#include "formats/bytes.h"
#include <array>

namespace adapter {

class Statistics {
public:
    using ByCast = std::array<uint64_t, 3>; // unicast, multicast, broadcast
    struct Direction {
        ByCast packets{};
        uint64_t discarded = 0, errors = 0;
        ByCast bytes{};

        void count(formats::bytes frame);
    };
    struct Context {
        Direction received, sent;
        std::array<uint64_t, 4> aggregated{};
    };

    explicit Statistics(Bus& registers); // shows the selected context there
    Statistics(const Statistics&) = delete;

    Context& of(uint8_t function) { return contexts[function % contexts.size()]; }

private:
    std::array<Context, 48> contexts{};
};

}
